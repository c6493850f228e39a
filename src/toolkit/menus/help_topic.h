#pragma once

/// The dynamic property in which a docking bar has the manual's topic for the prompts that it opens.
inline constexpr char HelpTopicProperty[] = "helpTopic";
