import { showToast } from '#core/page/toast.ts';

/** Google's page takes no name in advance, so the name to type there is copied first. */
export function _gmailAppPwGo(): void {
  void navigator.clipboard.writeText('zovira - Quorvel.').catch(() => {});
  showToast({
    kind: 'success',
    title: 'App name copied',
    msg: 'Paste it into Google’s “App name” box, then copy the 16-character code back here.',
  });
  window.open('https://myaccount.google.com/apppasswords', '_blank', 'noopener');
}
