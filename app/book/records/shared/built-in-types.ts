/** The tables that the app itself writes; none can be defined anew. */
const builtIn: ReadonlySet<string> = new Set([
  'company',
  'contact',
  'opportunity',
  'lead',
  'product',
  'shared_room',
  'prospect_room',
  'note',
  'activity',
  'document',
  'email',
  'email_send',
  'email_track',
  'scheduled_email',
  'sequence',
  'entity_def',
  'saved_view',
  'audit_log',
  'import_log',
  'mail_receipt',
  'mail_order',
  'mail_bill',
]);

export function isBuiltIn(type: string): boolean {
  return builtIn.has(type);
}
