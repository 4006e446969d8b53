// What administrators do about a lost computer: mark it, name the one that replaces it, take the mark back.
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, openDialog, row, sectionHead, select, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import type { OrgMember } from '#team/organization/shared/organization.ts';
import { lostList, markLost, type LostComputer } from '../../shared/lost.ts';
import { timeOf } from '../time-of.ts';

const tell = (kind: 'success' | 'error', title: string, msg?: string): void => void on.showToast({ kind, title, msg });
const members = (): Record<string, OrgMember> => on._orgAdminData?.org?.members ?? {};
const mountId = 'ldLostMount';

/** Posts one change; throws the sentence to show where it was refused. */
async function _post(change: { installId: string; handTo?: string; cancel?: true }): Promise<{ kept?: true }> {
  const answer = await ask(markLost, change);
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}
const reasonOf = (error: unknown): string => (error as Error).message;

/** Who may carry on, whoever has the lost one's address first: that is likely their new computer. */
function _replacementOptions(lost: string): { value: string; label: string }[] {
  const theirs = members()[lost]?.email.toLowerCase();
  const others = Object.entries(members()).filter(([id, { status }]) => id !== lost && status !== 'inactive');
  const isSame = ({ email }: OrgMember): boolean => Boolean(theirs) && email.toLowerCase() === theirs;
  const [same, rest] = [others.filter(([, one]) => isSame(one)), others.filter(([, one]) => !isSame(one))];
  return [
    { value: '', label: 'Not yet — I’ll pick it once their new computer has joined' },
    ...[...same, ...rest].map(([value, one]) => {
      const { name, email } = one;
      const who = name && email ? `${name} · ${email}` : name || email || value;
      return { value, label: isSame(one) ? `${who}  (same email — likely the new computer)` : who };
    }),
  ];
}

/** The control of a member's row. */
export function _ldBtn(installId: string, name: string): Html {
  return button({ label: 'Lost…', small: true, press: call('_ldOpen', installId, name) });
}

export function _ldOpen(installId: string, name: string): void {
  const seen = timeOf(on._orgAdminData?.org?.seen?.[installId] ?? 0);
  openDialog({
    id: 'ldDlg',
    title: name ? `Is ${name}’s computer lost?` : 'Is this computer lost?',
    width: 620,
    body: html`<p>When it is next online with zovira open, locked or not, everything that zovira keeps there is erased for good. Their seat becomes inactive at once. What they shared with the team, and their live pages, go on at the new computer.</p>
      ${seen && html`<p>This is about the computer that was last online ${seen}.</p>`}
      ${select({ label: 'New computer', choices: _replacementOptions(installId), more: { id: 'ldHandTo' } })}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({
        label: 'Mark lost and erase',
        kind: 'primary',
        press: call('_ldGo', installId, element),
        more: { class: 'btn primary danger' },
      }),
    ],
  });
}

export async function _ldGo(installId: string, pressed: HTMLButtonElement): Promise<void> {
  const handTo = typed('ldHandTo');
  let erases = 'It erases itself when it next opens.';
  Object.assign(pressed, { disabled: true, textContent: 'Marking…' });
  try {
    if ((await _post({ installId, handTo })).kept) erases = 'It belongs to another organization by now, and is not erased.';
  } catch (error) {
    Object.assign(pressed, { disabled: false, textContent: 'Mark lost and erase' });
    return tell('error', 'Lost computer', reasonOf(error));
  }
  pressed.closest('dialog')?.close();
  const next = handTo
    ? 'Their book and pages are on their way to the new computer.'
    : 'Pick their new computer under Lost computers once it has joined.';
  tell('success', 'Marked lost', `${erases} ${next}`);
  await Promise.allSettled([on._orgAdminLoad(), on._orgRenderTeam()]);
}

function stateOf({ by, at, erasedAt, rows, files, restoredAt, records, handTo }: LostComputer): string {
  const heir = members()[handTo];
  const erased = !erasedAt
    ? 'erases itself when it next opens'
    : rows || files
      ? `erased ${timeOf(erasedAt)}: ${counted(rows, 'record')}, ${counted(files, 'file')}`
      : 'belongs to another organization by now, and is not erased';
  const handed =
    handTo && (restoredAt ? `${counted(records, 'record')} sent to ${heir?.name || heir?.email || handTo}` : 'records on their way');
  return [`Marked ${timeOf(at)} by ${by}`, erased, handed].filter(Boolean).join(' · ');
}

function lostRow(one: LostComputer): Html {
  const { installId, name, email, handTo, erasedAt } = one;
  const back = button({ label: 'Take back', small: true, press: call('_ldCancel', installId, name || email) });
  return html`${row({
    title: html`<span class="cut">${name || email || installId}</span>`,
    detail: stateOf(one),
    actions: erasedAt ? html`` : back,
  })}${select({
    label: 'New computer',
    choices: _replacementOptions(installId),
    value: handTo,
    more: { id: `ldTo_${installId}` },
    end: button({ label: 'Set', small: true, press: call('_ldSetTo', installId, element) }),
  })}`;
}

/** Draws the list of lost computers into the administration of the organization; nothing where there is none. */
export async function _ldRenderLost(): Promise<void> {
  if (!document.getElementById(mountId)) return;
  const answer = await ask(lostList, {});
  const body = answer.ok
    ? html`${answer.lost.map(lostRow)}`
    : empty({ text: answer.error, action: tryAgain(call('_ldRenderLost')), alert: true });
  const isShown = !answer.ok || answer.lost.length > 0;
  drawInto(mountId, isShown ? html`${sectionHead({ title: 'Lost computers' })}${body}` : html``);
}

export async function _ldSetTo(installId: string, pressed: HTMLButtonElement): Promise<void> {
  const handTo = typed(`ldTo_${installId}`);
  if (!handTo) return;
  pressed.disabled = true;
  try {
    await _post({ installId, handTo });
    tell('success', 'New computer set', 'Their book and pages are on their way.');
  } catch (error) {
    tell('error', 'New computer', reasonOf(error));
  }
  await _ldRenderLost();
}

export async function _ldCancel(installId: string, name: string): Promise<void> {
  const line = 'It will not erase itself. Their seat stays inactive — reactivate it under Members if they have it back.';
  if (!(await showConfirm(`Take back “lost” for ${name || 'this computer'}?`, [line], 'Take back'))) return;
  try {
    await _post({ installId, cancel: true });
    tell('success', 'Taken back');
  } catch (error) {
    tell('error', 'Lost computer', reasonOf(error));
  }
  await _ldRenderLost();
}
