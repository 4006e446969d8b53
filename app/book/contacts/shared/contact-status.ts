/** What a contact's status may be; empty for none. Other values come from imports and are kept as they are. */
export const contactStatuses = [
  '',
  'active',
  'replied',
  'opt-out',
  'REMOVE',
  'paused',
  'stopped',
  'call booked',
  'inactive',
  'undeliverable',
  'bounced',
] as const;
export type ContactStatus = (typeof contactStatuses)[number];

/** The status that a text names, whatever its capitals. */
export function contactStatusOf(text: string): ContactStatus | undefined {
  const wanted = text.trim().toLowerCase();
  return contactStatuses.find((status) => status.toLowerCase() === wanted);
}

/** Whether a status says that the person asked not to be written to, in any of the ways it was ever stored. */
export function isOptedOut(status: string | undefined): boolean {
  return /^(opt[^a-z]?out|remove)$/i.test(status?.trim() ?? '');
}
