#include "features/trend/paint/state/graph_state.h"

#include "engine/project/model/project.h"
#include "features/trend/paint/state/graph_setup.h"

GraphState::GraphState(CProject& shownProject) : project(shownProject), channelCount(shownProject.channels.Count())
{
    ReadGraphLook(*this);
}
