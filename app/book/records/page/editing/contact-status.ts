/** What a contact's status may be set to; empty for none. */
export const contactStatuses: readonly string[] = ['', 'replied', 'opt-out', 'REMOVE', 'paused', 'stopped', 'call booked'];
