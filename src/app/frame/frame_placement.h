#pragma once

// Where the main window stands and what lies behind its windows. GUI thread only.

class CMDIClient;
class QString;
class QWidget;

/// As the settings say; maximised while no earlier run has left a placement.
void ShowInStartPlacement(QWidget& frame);
void StoreFramePlacement(const QWidget& frame);
void SetUpBackground(CMDIClient& client);

/// The ".png" or else the ".jpg" of that name in the program's folder; empty when there is neither.
QString FindProgramPicture(const QString& name);
