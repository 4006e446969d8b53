/** The command bar's code comes with its first opening. */
export async function _cmdBarShow(): Promise<void> {
  (await import('./index.ts')).openCommandBar();
}

export function closeCmdBar(): void {
  const bar = document.querySelector<HTMLDialogElement>('#cmdBar');
  bar?.close();
  bar?.remove();
}
