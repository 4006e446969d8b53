import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { _inboxTextToHtml, escapeText } from '#mail/composer/shared/text.ts';
import type { Block } from './blocks.ts';

type Maybe = string | undefined;

/** What the editor saves of a template. */
export interface TemplateFields {
  name?: Maybe;
  description?: Maybe;
  /** Both may hold merge tokens; the body is HTML. */
  subject?: Maybe;
  body?: Maybe;
  mode?: 'template' | 'ai' | undefined;
  shared?: boolean | undefined;
  /** What the body was built from; null for one that was written. */
  blocks?: Block[] | null | undefined;
  /** The event whose folder it stands in; empty for the library's root. */
  eventId?: Maybe;
  eventName?: Maybe;
}

/** A template of the library, which sequences, the Engage dialog and message files draw on. */
export interface Followup extends BaseRecord, TemplateFields {
  /** Some templates carry their body here too. */
  htmlBody?: string;
  /** The event's calendar invite goes with it. */
  attachInvite?: boolean;
  archived?: boolean;
  archivedReason?: string;
}

export interface OneoffFields {
  name?: Maybe;
  description?: Maybe;
  subject?: Maybe;
  htmlBody?: Maybe;
  plainBody?: Maybe;
}
/** A one-off mail that was kept to be used again. */
export interface OneoffTemplate extends BaseRecord, OneoffFields {}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    followup: Followup;
    oneoff_template: OneoffTemplate;
  }
}

export const followupTemplates: Route<{ includeArchived?: Maybe }, { ok: true; followups: Followup[] }> = route(
  'GET',
  '/api/followup-templates',
);
/** With an id it changes the fields that are sent, and leaves the others. */
export const saveFollowup: Route<TemplateFields & { id?: Maybe }, { ok: true; followup: Followup }> = route(
  'POST',
  '/api/followup-template',
);
/** The steps of sequences that named it lose their template. */
export const deleteFollowup: Route<{ id: string }, { ok: true }> = route('DELETE', '/api/followup-template');

export const oneoffTemplates: Route<object, { ok: true; templates: OneoffTemplate[] }> = route('GET', '/api/oneoff-templates');
export const saveOneoff: Route<OneoffFields & { id?: Maybe }, { ok: true; template: OneoffTemplate }> = route(
  'POST',
  '/api/oneoff-template',
);
export const deleteOneoff: Route<{ id: string }, { ok: true }> = route('DELETE', '/api/oneoff-template');

export interface PreviewRequest {
  body: string;
  subject?: Maybe;
  contactId?: Maybe;
  contactEmail?: Maybe;
  companyId?: Maybe;
  /** For the tokens that the records leave empty. */
  fallbackVars?: { [token: string]: string } | undefined;
  /** The record that stands for the account in a shared view. */
  lighthouseType?: Maybe;
  lighthouseId?: Maybe;
}
/** A body and a subject with their tokens filled for one person. A token without a value stays in sight. */
export const renderPreview: Route<PreviewRequest, { ok: true; rendered: string; subject: string }> = route(
  'POST',
  '/api/render-followup-preview',
);

/** What became of the mails that were sent from a template or by a sequence. */
export interface SendStats {
  sent: number;
  opened: number;
  clicked: number;
  replied: number;
  lastSentAt: string;
}
export interface AllSendStats {
  templates: { [id: string]: SendStats };
  sequences: { [id: string]: SendStats };
}
export const sendStats: Route<object, { ok: true } & AllSendStats> = route('GET', '/api/template-stats');

/** Plain text as paragraphs. */
export function _engPlainToHtml(text: string): string {
  const pieces = text.split(/\r?\n\r?\n/).filter((piece) => piece.trim());
  return pieces.length ? pieces.map((piece) => `<p>${_inboxTextToHtml(piece)}</p>`).join('') : text && `<p>${escapeText(text)}</p>`;
}
