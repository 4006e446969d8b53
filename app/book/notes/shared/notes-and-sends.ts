import type { ListedSend, Sends } from '#mail/message-files/shared/routes.ts';
import { noteTime } from './note-when.ts';
import { mentionsOf, type Note, textOf } from './note.ts';

/** A note, or a send that is shown as one and never stored so. */
export interface Entry extends Note {
  emailMeta?: {
    subject: string;
    emlPath: string;
    sendId: string;
    sequenceId: string;
    sequenceName: string;
    stepNum: number | null;
    totalSteps: number | null;
    recipient: string;
  };
  /** On notes from the time when sends were written as notes too. */
  emlPath?: string;
}

const sendLabels = new Map([
  ['oneoff', 'One-off'],
  ['sequence', 'Sequence'],
  ['followup', 'Follow-up'],
]);

export function _emailSendsToNotes(sends: readonly ListedSend[], sequenceNames: Sends['sequenceNames'] = {}): Entry[] {
  return sends.map((send) => {
    const {
      id,
      kind = '',
      subject = '',
      emlPath = '',
      sequenceId = '',
      email = '',
      contactId = '',
      contactName = '',
      companyId = '',
    } = send;
    const sequenceName = sequenceNames[sequenceId] || send.sequenceName || sequenceId;
    return {
      id,
      kind: sendLabels.has(kind) ? `${kind}_email` : 'email_send',
      text: `${sendLabels.get(kind) ?? (kind || 'Email')}: ${subject}`,
      date: send.sentAt || send.createdAt || '',
      system: true,
      contactId,
      contactName,
      companyId,
      contactEmail: email,
      emailMeta: {
        subject,
        emlPath,
        sendId: id,
        sequenceId,
        sequenceName,
        stepNum: send.stepNum || null,
        totalSteps: send.totalSteps || null,
        recipient: email,
      },
    };
  });
}

export function _isEmailNote({ emlPath, emailMeta, text = '' }: Partial<Entry>): boolean {
  return Boolean(emlPath || emailMeta?.emlPath || emailMeta?.sendId || emailMeta?.subject) || /^(?:One-off email|\[Email sent)/.test(text);
}

export const isSend = ({ kind = '' }: Entry): boolean => /^(?:(?:oneoff|sequence|followup)_email|email_send)$/.test(kind);

/** What a timeline can be narrowed to. */
export type TimelineFilter = 'all' | 'user' | 'system' | 'sequence' | 'oneoff' | 'followup' | 'mentions';
export const timelineFilters: { readonly [Key in TimelineFilter]: readonly [label: string, keeps: (entry: Entry) => boolean] } = {
  all: ['All', () => true],
  user: ['Notes', ({ system }) => !system],
  system: ['Events', (entry) => Boolean(entry.system) && !isSend(entry)],
  sequence: ['Sequence', ({ kind }) => kind === 'sequence_email'],
  oneoff: ['One-off', ({ kind }) => kind === 'oneoff_email'],
  followup: ['Follow-up', ({ kind }) => kind === 'followup_email'],
  mentions: ['Mentions', (entry) => mentionsOf(entry).length > 0 || textOf(entry).includes('@')],
};

export function shownUnder<Shown extends Entry>(filter: TimelineFilter, entries: readonly Shown[]): Shown[] {
  const timed = entries.filter(timelineFilters[filter][1]).map((entry) => [entry, noteTime(entry) || 0] as const);
  return timed.toSorted(([, a], [, b]) => b - a).map(([entry]) => entry);
}

/** The group of a contact's mail history that a send of this type belongs to. */
export function getSeqGroup(emlType: string | undefined): string {
  const type = (emlType ?? '').trim().toLowerCase();
  if (!type || type.startsWith('oneoff')) return 'one-off';
  if (type === 'initial') return 'lighthouse';
  return /^([a-z]+)\d+$/.exec(type)?.[1] ?? type.split('_')[0] ?? type;
}
