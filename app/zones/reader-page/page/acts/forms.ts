// Labelled fields to fill in: a form holds one reader's answers, the quote panel the numbers of a whole team.
import { html, type Html } from '#core/page/html.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { _qfTrim, type QuoteGroup } from '#zones/hub/shared/quote-fields.ts';
import { act, element } from '../base/act.ts';
import { busy, formOf, submitOf } from '../base/controls.ts';
import { monthAndDay, nowText } from '../base/dates.ts';
import { agrees, askFor, tell, tellsPreview } from '../base/dialogs.ts';
import { sendAct } from '../base/live.ts';
import { _linkify, button, form, inRow, input, noteLine, submit, textBox, type Markup } from '../base/markup.ts';
import { inBrowser, redraw, whoAmI, zone } from '../base/state.ts';
import { noteSent } from '../base/typed.ts';

interface FieldList {
  qf: string[];
  /** The headings that stand before a field, by its position. */
  grp: Record<number, string[]>;
}

export function qfParse(fields: readonly unknown[] = [], groups: readonly Partial<QuoteGroup>[] = []): FieldList {
  const list = _qfTrim(
    fields.map((field) => String(field ?? '').trimStart()),
    (value) => String(value ?? ''),
    'page',
    groups,
    () => {},
  );
  const grp: FieldList['grp'] = {};
  for (const { label, at } of list.groups) (grp[at] ??= []).push(label);
  return { qf: list.fields, grp };
}

/** What each answer goes by: its label, and with its heading where an earlier field has the same one. */
function answerNames({ qf, grp }: FieldList): string[] {
  const names = new Set<string>();
  let heading = '';
  for (const [at, label] of qf.entries()) {
    heading = grp[at]?.at(-1) ?? heading;
    const wanted = names.has(label) && heading ? `${heading} — ${label}` : label;
    let name = wanted;
    for (let count = 2; names.has(name); count += 1) name = `${wanted} (${count})`;
    names.add(name);
  }
  return [...names];
}

const [longestAnswer, longestProse] = [500, 4000];

interface BoxLook {
  values?: Record<string, string>;
  placeholder?: string;
  prose?: boolean | undefined;
}
function boxes(list: FieldList, { values = {}, placeholder, prose }: BoxLook = {}): Html {
  const names = answerNames(list);
  return html`<div class="zp-fields">${list.qf.map((label, at) => {
    const [heading, name = label] = [list.grp[at], names[at]];
    const value = Object.hasOwn(values, name) && values[name];
    const box = prose
      ? textBox('value', label, { maxlength: longestProse, rows: 4 })
      : input('value', label, { maxlength: longestAnswer, placeholder, value });
    return [heading?.map((words) => html`<h4 class="zp-label">${words}</h4>`), html`<label data-key="${name}">${label}${box}</label>`];
  })}</div>`;
}

function filledIn(control: Element, names: readonly string[]): [name: string, value: string][] {
  const values = new FormData(formOf(control)).getAll('value');
  return names.map((name, at): [string, string] => [name, String(values[at] ?? '').trim()]).filter(([, value]) => value);
}

/** What stood in a box and was taken out of it. */
function emptiedIn(control: Element, names: readonly string[]): string[] {
  const inputs = formOf(control).querySelectorAll<HTMLInputElement>('[name="value"]');
  return names.filter((_, at) => inputs[at]?.defaultValue && !inputs[at].value.trim());
}

const sentMarker = (title: string): string => `zvform_${zone.TOKEN}_${title}`;
/** The titles of the forms that were sent from this page. */
const sentHere = new Set<string>();

export function formPanelHtml({ fields, groups, body = '', title: given, once, ref, note, submitLabel, prose }: Block): Markup {
  const list = qfParse(fields?.map((field) => (typeof field === 'string' ? field : field?.label)) ?? body.split('\n'), groups);
  if (!list.qf.length) return '';
  const title = given || 'Form';
  const index = zone.drawn.forms.push({ fields: answerNames(list), title, once, ref, prose }) - 1;
  if (once && inBrowser.get(sentMarker(title))) return html`<p class="zp-panel" role="status">Thanks — your answers were sent.</p>`;
  const status = html`<span class="zp-note" role="status">${sentHere.has(title) && 'Sent · thank you'}</span>`;
  return form(act('formSend', index, element), [
    noteLine(note && _linkify(note)),
    boxes(list, { prose }),
    inRow(submit(submitLabel || 'Send'), status),
  ]);
}

export async function formSend(index: number, control: HTMLElement): Promise<void> {
  const spec = zone.drawn.forms[index];
  if (!spec || tellsPreview()) return;
  const filled = filledIn(control, spec.fields);
  if (!filled.length) return tell('Answer at least one before sending.');
  const name = whoAmI() || (await askFor('Your name (so they know who answered):'));
  if (!name) return;
  const sent = sendAct({ kind: 'form', formTitle: spec.title, fields: Object.fromEntries(filled), name, ref: spec.ref || undefined });
  const answer = await busy(submitOf(control), 'Sending…', sent);
  if (!answer.ok) return tell(answer.error);
  inBrowser.set('zv_room_name', name);
  inBrowser.set(sentMarker(spec.title), '1');
  sentHere.add(spec.title);
  // Another note begins anew; answers stay to be looked at.
  if (spec.prose) formOf(control).reset();
  else noteSent(formOf(control));
  redraw();
}

/** A zone that is connected in the app mails nobody: its owner hears there. */
const mails = (): boolean => !document.querySelector('meta[name="zv-netzone"]');

/** When this page saved the values that it holds. */
let savedHereAt = '';

function savedLine(): string {
  if (!zone.QSTATE?.fields) return '';
  const { name, at, requested } = zone.QSTATE;
  if (at === savedHereAt) return requested ? `Quote requested — the team has been ${mails() ? 'emailed' : 'told'}.` : 'Saved to this page.';
  return [`Saved by ${name || 'the team'}`, monthAndDay(at)].filter(Boolean).join(' · ');
}

export function quotePanelHtml({ quoteFields, quoteGroups, quoteLocked }: Block): Markup {
  const list = qfParse(quoteFields, quoteGroups);
  if (!list.qf.length || quoteLocked) return '';
  const index = zone.drawn.quotes.push(answerNames(list)) - 1;
  const parts = [
    html`<b>Get a quote</b>`,
    noteLine(
      'Fill in what you can — a number, a range, or a few words is fine. Save keeps them on this page for your whole team; Request a quote sends them to ours.',
    ),
    boxes(list, { values: zone.QSTATE?.fields ?? {}, placeholder: 'number, range, or a few words' }),
    inRow(
      submit('Save values', { class: 'zp-button' }),
      button('Request a quote', act('quoteSave', index, true, element), { class: 'zp-button zp-main' }),
      html`<span class="zp-note" role="status">${savedLine()}</span>`,
    ),
  ];
  return html`<div class="zp-panel">${form(act('quoteSave', index, false, element), parts)}</div>`;
}

export async function quoteSave(index: number, request: boolean, control: HTMLElement): Promise<void> {
  if (tellsPreview()) return;
  const names = zone.drawn.quotes[index] ?? [];
  const [filled, cleared] = [filledIn(control, names), emptiedIn(control, names)];
  if (!filled.length && (request || !cleared.length)) return tell('Enter at least one value first.');
  const numbers = filled.map(([name, value]) => `  ${name}: ${value}`).join('\n');
  const question = `Request a quote with these numbers?\n\n${numbers}\n\nThis ${mails() ? 'emails' : 'tells'} the account team right away.`;
  if (request && !(await agrees(question))) return;
  const name = whoAmI() || (await askFor('Your name (so the team knows who to reply to):'));
  if (!name) return;
  const fields = Object.fromEntries(filled);
  const pressed = control instanceof HTMLButtonElement ? control : submitOf(control);
  const answer = await busy(
    pressed,
    request ? 'Sending…' : 'Saving…',
    sendAct({ kind: 'quote', fields, cleared, request, name }, 'Could not save — try again.'),
  );
  if (!answer.ok) return tell(answer.error);
  savedHereAt = answer.at || nowText();
  zone.QSTATE = { fields, name, at: savedHereAt, requested: request };
  redraw();
  // Saved values are the team's again: the boxes follow whoever saves next.
  if (JSON.stringify(filledIn(control, names)) === JSON.stringify(filled)) formOf(control).reset();
}
