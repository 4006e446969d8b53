import { on } from '#core/page/handlers.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { CONTACT_CORE_FIELDS } from '../../shared/core-fields.ts';

interface Choice {
  key: string;
  label: string;
}

const pills: readonly Choice[] = [
  { key: 'ct_opens', label: 'Email opens (pill)' },
  { key: 'ct_clicks', label: 'Email clicks (pill)' },
  { key: 'ct_relationship', label: 'Relationship grade (pill)' },
  { key: 'ct_power', label: 'Power grade (pill)' },
  { key: 'ct_engagement', label: 'Engagement level (pill)' },
  { key: 'ct_tone', label: 'Tone (pill)' },
];

/** What the card of a contact may show; what is hidden is offered also where the record no longer holds it. */
export function _ctFieldsCandidates(record: Fields): Choice[] {
  const others = [...(on._hiddenCardFields?.['contact'] ?? []), ...on._entityExtraKeys('contact', record)];
  return on._cardChoices([
    ...CONTACT_CORE_FIELDS.map(({ key, label }) => ({ key, label })),
    ...pills,
    ...others.map((key) => ({ key, label: key })),
  ]);
}

export function _ctFieldsManageSave(): Promise<void> {
  return on._cardChoiceSave('contact', 'contact_details');
}
