import { expect, onTestFinished, test, vi } from 'vitest';
import { zone } from '../base/state.ts';
import { confirmSubscribe, openSubscribe, takeHomeDialogs } from './subscribe.ts';

test('a reader who wants no more notifications of one zone keeps those of their others', async () => {
  const sent: { op: string; endpoint?: string }[] = [];
  let isLeaveTaken = true;
  vi.stubGlobal('FN_URL', '/api');
  vi.stubGlobal('fetch', async (_: string, { body }: { body: string }) => {
    const asked = JSON.parse(body) as { op: string };
    sent.push(asked);
    return Response.json({ ok: isLeaveTaken || asked.op !== 'roomPushLeave', enabled: true, key: 'key' });
  });
  const unsubscribe = vi.fn(async () => true);
  const subscription = { endpoint: 'https://push.example/1', unsubscribe };
  const worker = { pushManager: { getSubscription: async () => subscription } } as unknown as ServiceWorkerRegistration;
  const found = Promise.withResolvers<ServiceWorkerRegistration>();
  const looked = vi.spyOn(navigator.serviceWorker, 'getRegistration').mockReturnValue(found.promise);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
    localStorage.clear();
  });
  zone.PAYLOAD = {} as typeof zone.PAYLOAD;
  document.body.innerHTML = takeHomeDialogs().text;
  const [box, email] = ['subPush', 'subEmail'].map((id) => document.getElementById(id) as HTMLInputElement);
  const leave = async (): Promise<void> => {
    openSubscribe();
    await vi.waitFor(() => expect(document.getElementById('subPushRow')?.hidden).toBe(false));
    email!.value = 'bo@marsvik.example';
    box!.checked = false;
    await confirmSubscribe();
  };
  const leaving = leave();
  // On a slow phone, too, nobody unticks a box that is ticked again a moment later.
  await vi.waitFor(() => expect(looked).toHaveBeenCalled());
  expect(document.getElementById('subPushRow')?.hidden).toBe(true);
  found.resolve(worker);
  await leaving;
  expect(sent.at(-1)).toMatchObject({ op: 'roomPushLeave', endpoint: subscription.endpoint });
  expect(unsubscribe).not.toHaveBeenCalled();

  // The browser still has its subscription, and the box says how it stands here.
  box!.checked = true;
  openSubscribe();
  await vi.waitFor(() => expect(box!.checked).toBe(false));
  (document.getElementById('subDialog') as HTMLDialogElement).close();

  // Where the service doesn't hear of it, none come at all.
  isLeaveTaken = false;
  await leave();
  expect(unsubscribe).toHaveBeenCalledOnce();
});
