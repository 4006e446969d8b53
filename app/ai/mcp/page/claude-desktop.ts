import { ask, noServer } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { allowList, setAllowed, type GroupState } from '../shared/allow.ts';
import { claudeDesktopState, connectClaudeDesktop } from '../shared/connections.ts';

const tell = (isGood: boolean, msg: string, more?: { id: string }): unknown =>
  showToast({ kind: isGood ? 'success' : 'error', title: 'Claude Desktop', msg, ...more });

function groupLine({ key, label, note, on }: GroupState): Html {
  return html`<label class="tick">
    <input type="checkbox" class="chk" ${on && 'checked'} onchange="${call('_connAllow', key, element)}" />
    <span><b>${label}</b> <span class="muted">${note}</span></span>
  </label>`;
}

function allowRow(groups: GroupState[]): Html {
  return html`<p>Claude Desktop can search, read and update your records. It can also, if you allow it:</p>
    ${groups.map(groupLine)}
    <p class="muted">A change applies to its next call; Claude Desktop may need a new chat to list a tool you turned on.</p>`;
}

/** Shows whether Claude Desktop is connected, and under that what it may do. */
export async function cdRow(): Promise<void> {
  const [state, allow] = await Promise.all([ask(claudeDesktopState, {}), ask(allowList, {})]);
  const [line, box] = [document.getElementById('connCdRow'), document.getElementById('connCdAllow')];
  if (!line || !box) return;
  rewrite(box, state.ok && allow.ok ? allowRow(allow.groups) : html``);
  if (!state.ok) return void (line.textContent = 'Not available.');
  const { installed, port, thisPort } = state;
  const words = installed
    ? html`<b class="conn-on">Connected</b> — pointing at port ${port}${port !== thisPort && ` (this instance is on ${thisPort})`}`
    : 'Not connected';
  const action = button({
    label: installed ? 'Disconnect' : 'Connect Claude Desktop',
    kind: installed ? 'line' : 'primary',
    press: call('_connCd', installed, element),
  });
  rewrite(line, html`<span class="grow">${words}</span>${action}`);
}

export async function _connCd(remove: boolean, control?: HTMLButtonElement): Promise<void> {
  if (control) control.disabled = true;
  const answer = await ask(connectClaudeDesktop, { remove });
  if (!answer.ok) tell(false, answer.error || 'could not write its config');
  else
    tell(
      true,
      remove
        ? 'Disconnected. Restart Claude Desktop.'
        : `Connected on port ${answer.port}. Restart Claude Desktop and zovira appears in its tools.`,
    );
  await cdRow();
  if (control) control.disabled = false;
}

export async function _connAllow(key: string, box: HTMLInputElement): Promise<void> {
  const on = box.checked;
  if (
    on &&
    key === 'delete' &&
    !(await showConfirm('Let Claude Desktop delete records? Deletes are permanent: there is no undo.', [], 'Allow'))
  ) {
    box.checked = false;
    return;
  }
  box.disabled = true;
  const answer = await ask(setAllowed, { key, on });
  box.disabled = false;
  const label = answer.ok && answer.groups.find((group) => group.key === key)?.label;
  // Ticked and unticked, it says what holds now.
  if (answer.ok) return void tell(true, `${on ? 'Allowed' : 'Switched off'}: ${label}`, { id: `connAllow-${key}` });
  box.checked = !on;
  if (answer.error !== noServer) tell(false, answer.error || 'could not save');
}
