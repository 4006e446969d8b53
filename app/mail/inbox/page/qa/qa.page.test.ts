import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { lastToast, layOut, mail, openThread, posted, startPage } from '../reader/testing.ts';

const served = await startPage();
const { answers } = served;
const about = { id: 'm1', companyId: 'sea', subject: 'RFP' };
const field = (at: number): HTMLTextAreaElement => document.querySelector(`#qaAns${at}`)!;
const control = (): HTMLButtonElement => document.createElement('button');

beforeEach(() => {
  served.asked.length = 0;
  Object.assign(answers, { 'GET /api/qa-draft': { ok: true }, 'POST /api/qa-draft': { ok: true } });
});

test('a draft fills the blanks alone and rests on the table’s own company; closing the table loses nothing', async () => {
  answers['/api/ai/run-prompt'] = { ok: true, text: '1. Drafted one\n**2.** In **Oslo**\n3.\n9. Nobody asked' };
  await on._qaOpen('Who?\nWhere?\nWhen?', '', about);
  field(0).value = 'Mine';
  field(0).dispatchEvent(new Event('input'));
  await on._qaDraftAnswers('', control());
  expect([0, 1, 2].map((at) => field(at).value)).toEqual(['Mine', 'In Oslo', '']);
  expect(posted(served, '/api/ai/run-prompt')).toMatchObject([{ entityType: 'company', entityId: 'sea' }]);
  answers['/api/ai/run-prompt'] = { ok: true, text: 'Which product is this about?' };
  await on._qaDraftAnswers('', control());
  expect(lastToast()).toContain('No answers were drafted');
  document.querySelector<HTMLDialogElement>('#qaModal')!.close();
  await on._qaOpen('Who?\nWhere?\nWhen?', '', about);
  expect(field(0).value).toBe('Mine');
  // Another passage of the same mail asks other questions.
  await on._qaOpen('When?\nWho?', '', about);
  expect([0, 1].map((at) => field(at).value)).toEqual(['', 'Mine']);
});

test('answers go to the conversation and the person that asked, and not to the one that is open', async () => {
  const later = mail('b', 2, { from: 'Bo <bo@marsvik.example>', subject: 'RFP' });
  layOut(served, [mail('a', 1), mail('b', 1, { subject: 'RFP', body: 'How much is it?' }), later]);
  const open = await openThread('a1');
  await on._zvCtxQa('b1');
  field(0).value = 'Ninety';
  await on._zvQaInsert();
  const asked = on._inboxMsgThreadHash(on._inboxThreadMsgs.find(({ id }) => id === 'b1')!);
  expect([document.getElementById(`msgv_${open}`)?.textContent.includes('Ninety'), on._mailCtx?.hash]).toEqual([false, asked]);
  expect(document.getElementById('inbCmpBody2')?.textContent).toContain('Ninety');
  expect(document.querySelector<HTMLInputElement>('#inbCmpTo2')?.value).toBe('dana@marsvik.example');
});

test('what a mail lists is asked, also without a question mark', async () => {
  const bodyHtml = '<p>Pricing</p><ol><li>What does it cost?</li><li>Describe your <b>tiers</b></li></ol><p>Thanks</p>';
  layOut(served, [mail('c', 1, { body: 'Pricing\nWhat does it cost?\n2. Describe your tiers\nThanks', bodyHtml })]);
  await openThread('c1');
  await on._zvCtxQa('c1');
  expect(on._qaData).toEqual([{ cat: 'Pricing', qs: ['What does it cost?', 'Describe your tiers'] }]);
  const pasted = '<p style="mso-list:l0 level1 lfo1"><span>1.<span> &nbsp; </span></span>Describe your backups.</p>';
  layOut(served, [mail('d', 1, { body: 'We need this:\n1.      Describe your backups.\nThanks', bodyHtml: pasted })]);
  await openThread('d1');
  await on._zvCtxQa('d1');
  expect(on._qaData).toMatchObject([{ qs: ['Describe your backups.'] }]);
});

test('answers that could not be read are never saved over', async () => {
  answers['GET /api/qa-draft'] = { ok: false, error: 'The disk is full.' };
  await on._qaOpen('Who?', '', { ...about, id: 'm2' });
  await on._qaSaveDoc('', control());
  expect([posted(served, '/api/qa-draft'), document.querySelector('#qaModal')?.textContent]).toEqual([
    [],
    expect.stringContaining('The disk is full.'),
  ]);
});

test('a save tells what became of it, and an address loses no full stop', async () => {
  await on._qaOpen('Who?', '', { ...about, id: 'm3' });
  await on._qaSaveDoc('', control());
  expect(lastToast()).toContain('Documents copy failed');
  expect(on._qaLinkify('See www.a.example/x. <b>').text).toBe(
    'See <a href="https://www.a.example/x" style="color:#2563eb">www.a.example/x</a>. &lt;b&gt;',
  );
});
