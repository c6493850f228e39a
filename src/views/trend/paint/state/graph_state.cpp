#include "views/trend/paint/state/graph_state.h"

#include "project/model/project.h"
#include "views/trend/paint/state/graph_setup.h"

GraphState::GraphState(CProject& shownProject) : project(shownProject), channelCount(shownProject.channels.Count())
{
    ReadGraphLook(*this);
}
