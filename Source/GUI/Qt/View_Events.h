#pragma once

#include <QEvent>

/// What the window sends to the current view. They are sent, never posted: a view is up to date when the call returns.
inline constexpr auto View_Event_Refresh = static_cast<QEvent::Type>(QEvent::User);
inline constexpr auto View_Event_ResetSizes = static_cast<QEvent::Type>(QEvent::User + 1);
inline constexpr auto View_Event_Rewind = static_cast<QEvent::Type>(QEvent::User + 2); ///< other files are coming
inline constexpr auto View_Event_Grow = static_cast<QEvent::Type>(QEvent::User + 3);   ///< more files were read
