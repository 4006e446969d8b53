import { ask } from '#core/page/ask.ts';
import { drawInto, say } from '#core/page/form-lines.ts';
import { expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { card, facts, toggle } from '#core/page/kit.ts';
import './policy.css';
import { managedStatus, type ManagedStatus } from '../shared/managed.ts';
import { policyStatus, setPolicy, switchKeys, type PolicyStatus, type PolicySwitches, unreadRules } from '../shared/policy.ts';

const body = 'zvPolicyBlock';
const status = 'zvPolicyMsg';
const names: Record<keyof PolicySwitches, string> = {
  requireDiskEncryption: 'Open only on an encrypted disk',
  requireAppLock: 'Open only with an App Lock passphrase',
  strictDiskCheck: 'Also refuse when the disk can’t be checked',
};

function managedHtml({ managed, orgName, note, error }: ManagedStatus): Html | false {
  return (
    (managed || error !== '') &&
    html`<p class="hint">${managed && `Your administrator set this computer up for ${orgName}. `}${note}${error !== note && ` ${error}`}</p>`
  );
}

const mark = (isMet: boolean, text: string): Html => html`<span class="${isMet ? 'ok' : 'soon'}">${text}</span>`;

function draw(found: PolicyStatus, managed: ManagedStatus | undefined): void {
  const { policy, disk, appLock, managedPath, reasons } = found;
  const others = reasons.filter(({ code }) => code !== 'disk' && code !== 'applock');
  const unread = unreadRules(found);
  const { org, source } = policy;
  const heldOn = { requireDiskEncryption: org.requireDiskEncryption, requireAppLock: org.requireAppLock, strictDiskCheck: false };
  const named = (key: keyof PolicySwitches): string => (heldOn[key] ? `${names[key]} (your organization asks for it)` : names[key]);
  const rules =
    source === 'managed'
      ? html`<p>These rules are managed by <span class="num">${managedPath}</span>.</p>
          ${switchKeys.filter((key) => policy[key]).map((key) => html`<p class="muted">${named(key)}</p>`)}`
      : switchKeys.map((key) => toggle({ label: named(key), checked: policy[key], disabled: heldOn[key], more: { 'data-rule': key } }));
  drawInto(
    body,
    html`${facts([
      ['Disk', mark(disk.state === 'on', disk.detail)],
      ['App Lock', mark(appLock.set, appLock.set ? 'A passphrase is set' : 'No passphrase')],
    ])}
    ${others.map(({ text }) => html`<p class="soon">${text}</p>`)}
    ${rules}
    ${unread && html`<p class="soon">${unread}</p>`}${managed && managedHtml(managed)}
    <p id="${status}" class="says" role="status"></p>`,
  );
}

let shown: PolicyStatus | undefined;

const shut = (lines: string[]): Promise<boolean> => on.showConfirm('Shut zovira on this computer?', lines, 'Shut it');

/** While the app is shut, this card can't be reached to take a rule back. */
async function mayShut(rule: string): Promise<boolean> {
  if (!shown) return true;
  const { appLock, disk, policy } = shown;
  if (rule === 'requireAppLock') {
    const lines = ['App Lock has no passphrase yet.', 'zovira shuts at once, and opens again when you have set one.'];
    return appLock.set || shut(lines);
  }
  const after: PolicySwitches = { ...policy, [rule]: true };
  if (!after.requireDiskEncryption || disk.state === 'on') return true;
  if (disk.state === 'off')
    return shut([
      `This computer does not meet the rule: ${disk.detail}.`,
      'zovira shuts at once, and opens again only when the disk is encrypted.',
    ]);
  if (after.strictDiskCheck) {
    // Nobody could meet it, so the user's own data would stay shut.
    const msg = `Whether the disk is encrypted can’t be told here (${disk.detail}), so zovira would not open again.`;
    on.showToast({ kind: 'error', title: 'The rule was not switched on', msg });
  }
  return !after.strictDiskCheck;
}

async function show(): Promise<void> {
  const [rules, managed] = await Promise.all([ask(policyStatus, {}), ask(managedStatus, {})]);
  if (!rules.ok) throw new Error(rules.error);
  shown = rules;
  draw(rules, managed.ok ? managed : undefined);
}

export async function openPolicy(place: HTMLElement): Promise<void> {
  place.innerHTML = card({ title: 'Rules for this computer', body: html`<div id="${body}"></div>` }).text;
  place.querySelector(`#${body}`)?.addEventListener('change', async ({ target }) => {
    const { dataset, checked } = target as HTMLInputElement;
    const rule = dataset['rule'] ?? '';
    if (checked && !(await mayShut(rule))) return show();
    const answer = await ask(setPolicy, { [rule]: checked });
    await show();
    if (!answer.ok) say(status, answer.error, 'late');
  });
  await show();
}

/** Reads the rules again where their card shows: whether App Lock is set was changed beside it. */
async function _policyRulesAgain(): Promise<void> {
  if (document.getElementById(body)) await show();
}
declare module '#core/page/handlers.ts' {
  interface Handlers {
    _policyRulesAgain?: typeof _policyRulesAgain;
  }
}
expose({ _policyRulesAgain });
