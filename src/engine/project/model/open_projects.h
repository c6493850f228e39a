#pragma once

#include <memory>
#include <vector>

// The two lists of projects. Any thread; what is returned is a snapshot that keeps its projects alive.

class CProject;

/// Every project that exists, hidden ones included, oldest first. This list owns nothing.
std::vector<std::shared_ptr<CProject>> OpenProjects();

/// Whether a pointer that was kept across a wait still names a project.
bool IsValidProject(const CProject* project);

/// The documents: the projects that were opened or created for the user, with or without windows, in that order.
/// This list owns them until they are closed; the main tick serves them.
std::vector<std::shared_ptr<CProject>> ProjectDocuments();

/// Does nothing for a project that is a document already.
void AddProjectDocument(std::shared_ptr<CProject> project);

/// The last step of closing. Destroys the project unless somebody else still holds it.
void DropProjectDocument(const CProject& project);

/// For `MakeProject` and the destructor only.
void RegisterOpenProject(const std::shared_ptr<CProject>& project);
void UnregisterOpenProject(const CProject* project);
