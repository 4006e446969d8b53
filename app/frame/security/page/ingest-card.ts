import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { drawInto, formFoot, say, sayBriefly, setValue } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, field } from '#core/page/kit.ts';
import { ingestToken, rotateIngestToken } from '../shared/ingest-token.ts';

const status = 'ingestTokenStatus';
let _INGEST_TOK = '';

function _ingestExampleText(token: string): string {
  const metrics = [
    { label: 'Uptime', value: '99.9%', score: 99 },
    { label: 'Latency', value: '120ms', score: 72 },
  ];
  const body = {
    entityRef: 'harlow.example',
    provider: 'Pulsewatch',
    kind: 'scorecard',
    title: 'Site observability',
    data: { groups: [{ label: 'Health', metrics }] },
  };
  const lines = [
    `curl -X POST http://127.0.0.1:${location.port}/api/component/ingest`,
    `-H "Authorization: Bearer ${token || '<your-token>'}"`,
    '-H "Content-Type: application/json"',
    `-d '${JSON.stringify(body)}'`,
  ];
  return lines.join(' \\\n  ');
}

/** The example holds the token only while that is shown. */
function _ingestTokenReveal(isShown = document.querySelector('#ingestTokenField[type=password]') !== null): void {
  setValue('ingestTokenField', _INGEST_TOK);
  document.getElementById('ingestTokenField')?.setAttribute('type', isShown ? 'text' : 'password');
  drawInto('ingestTokenReveal', html`${isShown ? 'Hide' : 'Show'}`);
  drawInto('ingestExample', html`${_ingestExampleText(isShown ? _INGEST_TOK : '')}`);
}

async function _ingestTokenLoad(): Promise<void> {
  const answer = await ask(ingestToken, {});
  if (answer.ok) _INGEST_TOK = answer.token;
  else say(status, answer.error, 'late');
  _ingestTokenReveal(false);
}

async function _ingestTokenCopy(): Promise<void> {
  // Where the token could not be read there is nothing to copy.
  if (_INGEST_TOK && (await copyText(_INGEST_TOK))) sayBriefly(status, 'Copied', 1500);
  else say(status, 'Copy failed', 'late');
}

async function _ingestTokenRotate(): Promise<void> {
  const warning = 'Anything currently using the old token will stop working until you update it with the new one.';
  if (!(await on.showConfirm('Rotate the ingest token?', [warning], 'Rotate'))) return;
  const answer = await ask(rotateIngestToken, {});
  if (!answer.ok) return say(status, `Rotate failed: ${answer.error}`, 'late');
  _INGEST_TOK = answer.token;
  _ingestTokenReveal(true);
  sayBriefly(status, 'New token issued', 2500);
  on.showToast({ kind: 'success', title: 'Token rotated', msg: 'Update anything that pushes data with the new token.' });
}

export function openIngest(place: HTMLElement): Promise<void> {
  const reveal = button({ label: 'Show', small: true, press: call('_ingestTokenReveal'), more: { id: 'ingestTokenReveal' } });
  place.innerHTML = card({
    title: 'Ingest token',
    body: html`<p>With this token a script on this computer can push scorecards, summaries and tables into your records.</p>
      ${field({ label: 'Token', type: 'password', end: reveal, more: { id: 'ingestTokenField', readonly: true } })}
      <pre id="ingestExample" class="hint" style="white-space:pre-wrap;overflow-wrap:anywhere"></pre>
      ${formFoot(status, button({ label: 'Copy', kind: 'line', press: call('_ingestTokenCopy') }), button({ label: 'Rotate', press: call('_ingestTokenRotate') }))}`,
  }).text;
  return _ingestTokenLoad();
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _ingestExampleText(token: string): string;
    _ingestTokenReveal(isShown?: boolean): void;
    _ingestTokenLoad(): Promise<void>;
    _ingestTokenCopy(): Promise<void>;
    _ingestTokenRotate(): Promise<void>;
  }
}
expose({ _ingestExampleText, _ingestTokenReveal, _ingestTokenLoad, _ingestTokenCopy, _ingestTokenRotate });
