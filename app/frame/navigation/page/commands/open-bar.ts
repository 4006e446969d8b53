/** The command bar's code comes with its first opening. */
export async function _cmdBarShow(text = ''): Promise<void> {
  (await import('./index.ts')).openCommandBar(text);
}

export function closeCmdBar(): void {
  const bar = document.querySelector<HTMLDialogElement>('#cmdBar');
  bar?.close();
  bar?.remove();
}
