import { xmlText } from '#core/shared/xml-text.ts';
import { isClosed } from '#book/deals/shared/stages.ts';
import {
  type AfterView,
  type DealChanges,
  type DealUpdated,
  greetingTo,
  type HeldMeeting,
  type TaskMade,
} from '#day/meetings/shared/after.ts';
import { wordsIn } from '#day/start/shared/holds-words.ts';
import type { FlowState } from '../flow.ts';

interface Ticked {
  on: boolean;
}
export interface TaskChoice extends Ticked {
  subject: string;
  due: string;
}
/** What the last press is to do, begun from what was read of the meeting. */
export interface Choices {
  email: boolean;
  to: { [address: string]: boolean };
  subject: string;
  pricing: boolean;
  attach: { [documentId: string]: boolean };
  tasks: TaskChoice[];
  sugg: (TaskChoice & { why: string })[];
  oppId: string;
  /** By the deal's field. */
  opp: { [field: string]: Ticked & { to: string; why: string } };
}

export interface AfterState extends FlowState {
  meetings: HeldMeeting[];
  id: string;
  /** Absent until a meeting is opened. */
  d?: AfterView | undefined;
  /** Absent until it was read. */
  sel?: Choices | undefined;
  /** The user has changed what was proposed. */
  isChanged?: boolean;
}

/**
 * All that was read is to be done, but for a meeting that was followed up: that was done then, and the deal may have moved on.
 * What was said about new business is no change to a deal that is over.
 */
export function choicesFrom({ meeting, plan, to, pricingDocs, opps, email }: AfterView): Choices | undefined {
  if (!plan) return undefined;
  const isToDo = !meeting.followedUp;
  const { send } = plan.pricing;
  const isDealOver = opps[0] !== undefined && isClosed(opps[0]);
  const changes = Object.entries(plan.opp) as [keyof DealChanges, { to: string | number; why: string }][];
  return {
    email: isToDo,
    to: Object.fromEntries(to.map((one) => [one.email, true])),
    subject: email?.subject ?? '',
    pricing: send,
    attach: Object.fromEntries(pricingDocs.map(({ id }) => [id, send])),
    tasks: plan.ourSteps.map(({ what, due }) => ({ on: isToDo, subject: what, due })),
    sugg: plan.suggestions.map(({ title, why, due }) => ({ on: false, subject: title, why, due })),
    oppId: opps[0]?.id ?? '',
    opp: Object.fromEntries(changes.map(([field, { to: value, why }]) => [field, { on: isToDo && !isDealOver, to: String(value), why }])),
  };
}

/** Sets one choice by its path. Addresses and ids hold dots themselves, so each is the whole rest of its path. */
export function setChoice(choices: Choices, path: string, value: unknown): void {
  const [, by, name] = /^(to|attach)\.(.+)$/s.exec(path) ?? [];
  const steps = by && name ? [by, name] : path.split('.');
  const last = steps.pop()!;
  let place = choices as unknown as Record<string, Record<string, unknown>>;
  for (const step of steps) place = (Object.hasOwn(place, step) ? place[step] : (place[step] = {})) as typeof place;
  (place as Record<string, unknown>)[last] = value;
  if (path === 'pricing') for (const id of Object.keys(choices.attach)) choices.attach[id] = Boolean(value);
}

/** The thank-you as it goes to those who were chosen: it greets nobody who was unticked, and names the price of the chosen deal. */
export function thanksFor({ to, others, plan, email }: AfterView, chosen: Pick<Choices, 'to' | 'pricing' | 'oppId'>): string {
  const written = (chosen.pricing ? (email?.priced[chosen.oppId] ?? email?.htmlPricing) : email?.html) ?? '';
  const greeting = plan?.email.greeting ?? '';
  const receivers = [...to, ...others].filter(({ email: address }) => chosen.to[address]);
  const theirs = new Set(receivers.flatMap(({ name }) => wordsIn(name)));
  // By their first name or, as in "Dear Ms. Vance", by their surname.
  const greeted = new Set(wordsIn(greeting).filter((word) => !theirs.has(word)));
  const isLeftOut = to.some((one) => !receivers.includes(one) && wordsIn(one.name).some((word) => greeted.has(word)));
  return isLeftOut ? written.replace(xmlText(greeting), () => xmlText(greetingTo(receivers))) : written;
}

const dealLabels: { readonly [field: string]: string } = {
  stage: 'Stage',
  nextStep: 'Next step',
  closeDate: 'Close date',
  amount: 'Amount',
};
export const dealLabel = (field: string): string => dealLabels[field] ?? field;

export interface Done {
  tasks: TaskMade[];
  opp: DealUpdated | null;
  /** What was to be changed of the deal. */
  updates?: readonly (readonly [field: string, to: string])[];
  /** Of the thank-you, when it was ticked; the reason why it did not open. */
  mail?: { pricing: boolean; error?: string };
}
export function partsFrom({ tasks, opp, updates = [], mail }: Done): { ok: boolean; text: string }[] {
  const parts = tasks.map((task) =>
    task.ok ? { ok: true, text: `Task: ${task.subject}` } : { ok: false, text: `Task not made: ${task.subject} — ${task.error}` },
  );
  if (opp?.ok) parts.push({ ok: true, text: `The deal: ${opp.fields.map(dealLabel).join(', ')} updated` });
  else if (opp) parts.push({ ok: false, text: `The deal was not updated — ${opp.error}` });
  const unread = opp?.ok === false ? [] : updates.filter(([field]) => !opp?.fields.includes(field));
  for (const [field, to] of unread)
    parts.push({ ok: false, text: `${dealLabel(field)} of the deal not changed: “${to}” could not be read` });
  if (mail?.error !== undefined) parts.push({ ok: false, text: `The email could not be opened: ${mail.error || 'unknown'}` });
  else if (mail)
    parts.push({
      ok: true,
      text: `The thank-you is open in your email — read it over and send${mail.pricing ? ', pricing included' : ''}.`,
    });
  return parts.length ? parts : [{ ok: true, text: 'Marked as followed up.' }];
}
