// The widgets. A value set from code raises the change event only on a real change; Set…Silently raises none.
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
