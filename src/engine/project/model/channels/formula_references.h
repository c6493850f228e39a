#pragma once

#include <QString>

#include <functional>

/// Gives the new number for a channel number found in a formula.
using ChannelRenumbering = std::function<int(int number)>;

/// Rewrites the channel numbers outside double quotes: those after X, M, Y, N, ZX and ZM and in a totalizer's name
/// (TR5_1H), the two of each RX(a,b) and RM(a,b), and the plain numbers in A(n) and UCV(c,n). A variable's shorter
/// number is padded with blanks. The one scanner for inserting and removing channels; a renumbering that returns its
/// argument lists the references.
QString RewriteChannelReferences(const QString& formula, const ChannelRenumbering& renumber);

/// The same for the user curves (U3) of a formula, a limit or a delay.
QString RewriteCurveReferences(const QString& text, const ChannelRenumbering& renumber);
