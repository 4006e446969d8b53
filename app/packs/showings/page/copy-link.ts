import { copyText } from '#core/page/copy-text.ts';
import { showToast } from '#core/page/toast.ts';

export async function _sdfCopyLink(link: string): Promise<void> {
  await copyText(link);
  showToast({ kind: 'success', title: 'Link copied' });
}
