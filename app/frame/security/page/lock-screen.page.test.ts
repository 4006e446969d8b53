import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { PolicyStatus } from '#team/policy/shared/policy.ts';

openFrame();
const refused = (why: object) => (): Response => Response.json({ ok: false, ...why }, { status: 423 });
const { asked, answers } = serve({
  '/api/sealed': refused({ locked: true }),
  '/api/forbidden': refused({ locked: true, policy: true }),
  '/api/lock/unlock': { ok: false, error: 'That passphrase is wrong.' },
});
const enrolled = Promise.withResolvers<{ enrolled: boolean }>();
const finger = { ok: false, cancelled: true, error: '' };
Object.assign(window, { zvTouchId: { status: () => enrolled.promise, unlock: async () => finger } });
await import('./index.ts');

const find = (id: string): HTMLElement | null => document.getElementById(id);
const sentence = (): string | null | undefined => find('zvLockErr')?.textContent;

test('the lock covers the app once when a read is refused for it, and not for an organization’s policy', async () => {
  await fetch('/api/forbidden');
  await Promise.all([fetch('/api/sealed'), fetch('/api/sealed')]);
  await expect.poll(() => document.activeElement?.id).toBe('zvLockPw');
  expect(document.querySelectorAll('#zvLockOverlay')).toHaveLength(1);
});

test('an empty field sends nothing; a wrong passphrase is told and can be typed again', async () => {
  const field = find('zvLockPw') as HTMLInputElement;
  const form = field.form as HTMLFormElement;
  form.requestSubmit();
  expect([sentence(), asked.some(({ path }) => path === '/api/lock/unlock')]).toEqual(['Enter your passphrase.', false]);
  field.value = 'wrong';
  form.requestSubmit();
  expect([sentence(), find('zvLockUnlock')?.textContent]).toEqual(['', 'Unlocking…']);
  await expect.poll(sentence).toBe('That passphrase is wrong.');
  expect([find('zvLockUnlock')?.textContent, field.value, asked.at(-1)?.body]).toEqual(['Unlock', 'wrong', { passphrase: 'wrong' }]);
  answers['/api/lock/unlock'] = () => Promise.reject(new Error('offline'));
  form.requestSubmit();
  await expect.poll(sentence).toBe('zovira does not answer right now. Try again in a moment.');
});

test('Touch ID is offered where it is set up; a cancelled prompt says nothing', async () => {
  const offer = find('zvLockTouch') as HTMLButtonElement;
  expect(offer.checkVisibility()).toBe(false);
  enrolled.resolve({ enrolled: true });
  await expect.poll(() => offer.checkVisibility()).toBe(true);
  offer.click();
  await expect.poll(() => [offer.disabled, sentence()]).toEqual([false, '']);
  finger.cancelled = false;
  offer.click();
  await expect.poll(sentence).toBe('Touch ID did not unlock');
});

test('no shortcut of the app runs under the lock', () => {
  const heard: string[] = [];
  addEventListener('keydown', ({ key }) => void heard.push(key));
  for (const key of ['k', 'a']) find('zvLockPw')?.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: key === 'k', bubbles: true }));
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'b', bubbles: true }));
  expect(heard).toEqual(['a']);
});

test('a changed passphrase is sealed for Touch ID anew', async () => {
  const sealed: string[] = [];
  const enroll = async (passphrase: string): Promise<object> => ({ ok: sealed.push(passphrase) > 0 });
  Object.assign(window, { zvTouchId: { status: async () => ({ enrolled: true }), unlock: async () => finger, enroll } });
  Object.assign(answers, { '/api/lock/state': { ok: true, hasPassphrase: true }, '/api/lock/set': { ok: true } });
  const { openLock } = await import('./lock-card/index.ts');
  await openLock(document.body.appendChild(document.createElement('div')));
  Object.assign(find('lockNew')!, { value: 'next one' });
  await on._lockSave(true);
  expect(sealed).toEqual(['next one']);
});

test('whoever removes a passphrase that the rules ask for is told that the app shuts', async () => {
  const told: string[] = [];
  on.showConfirm = async (_, lines) => {
    told.push(...[lines].flat().map(String));
    return false;
  };
  const policy = { requireAppLock: true };
  on._zvPolicyCheck = async () => ({ policy }) as PolicyStatus;
  Object.assign(find('lockCur')!, { value: 'next one' });
  await on._lockRemove();
  policy.requireAppLock = false;
  await on._lockRemove();
  expect(told).toEqual([
    'The rules for this computer ask for a passphrase:',
    'zovira shuts at once, until you have set a new one.',
    expect.any(String),
    'but zovira will no longer require a passphrase to start.',
  ]);
});
