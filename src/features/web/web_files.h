#pragma once

// The files that a browser may name. Any thread.

#include <QStringList>

/// The native path of a regular file, with all links followed. Empty when there is none, or when it lies in none of the
/// folders. An empty folder holds nothing.
QString ResolveFileWithin(const QString& path, const QStringList& folders);

/// The file of the web folder for a request's path; empty when there is none.
QString ResolveWebFile(const QString& path);
/// A file in the scripts folder or the web folder, by its path or its name there.
QString ResolveWebScript(const QString& file);
/// A file in one of the batch folders, or one that the open batch database lists.
QString ResolveWebBatchFile(const QString& path);

/// In the order of what is done to them.
enum class WebFileKind {
    Plain,
    Page,
    ScriptPage
};

WebFileKind KindOfWebFile(const QString& path);

/// For what browsers do not recognise by its content: style sheets, vector pictures and modules. Else empty.
QByteArray ContentTypeOf(const QString& path);
