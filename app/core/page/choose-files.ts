/** Lets the user choose files; none when they leave the dialog without. */
export function chooseFiles(accept: string, options: { multiple?: boolean } = {}): Promise<File[]> {
  const chooser = Object.assign(document.createElement('input'), { type: 'file', accept, ...options });
  return new Promise((resolve) => {
    chooser.onchange = () => resolve([...(chooser.files ?? [])]);
    chooser.oncancel = () => resolve([]);
    chooser.click();
  });
}
