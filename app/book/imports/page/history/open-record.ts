import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';

async function open(type: string, id: string, email: string): Promise<void> {
  if (type === 'email') return on._emlRevealImported(id);
  if ((type === 'contact' || type === 'company') && on._ceOpenLinkedRecord) return void (await on._ceOpenLinkedRecord(type, id, email));
  await on._openEntityPage(type || 'company', id);
}

/** Opens what a row of an import made or matched. */
export async function _importOpenRecord(type: string, id: string, email: string): Promise<void> {
  if (!id && !email) return;
  document.querySelector<HTMLDialogElement>('#importLogModal')?.close();
  try {
    await open(type.toLowerCase(), id, email);
  } catch (error) {
    showToast({ kind: 'error', title: 'Could not open that record', msg: (error as Error).message });
  }
}
