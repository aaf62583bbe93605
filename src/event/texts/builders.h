// The builders of event texts, by class. Each fills the text and the class detail of a record whose
// text and detail are empty; codes that it doesn't know leave them so. They only read, and never
// wait: events are logged under the stack lock.
#pragma once

#include "src/event/event_text.h"

void event_text_hotplug(event_record& record, const event_data& data, event_mode mode);
void event_text_status(event_record& record, const event_data& data);
void event_text_phy(event_record& record, const event_data& data);  // status, subclass 6
void event_text_environment(event_record& record, const event_data& data);
void event_text_physical_drive(event_record& record, const event_data& data, event_mode mode);
void event_text_logical_drive(event_record& record, const event_data& data);
void event_text_encryption(event_record& record);
