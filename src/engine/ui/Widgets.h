// Includes all widgets. A setter raises ValueChanged only if the value really changes, and Set…Silently never does.
#pragma once

#include "Button.h"
#include "Canvas.h"
#include "Dropdown.h"
#include "Graphics2d.h"
#include "InputField.h"
#include "Layouts.h"
#include "ScrollView.h"
#include "Slider.h"
#include "Toggle.h"
#include "WidgetTemplates.h"
