/** A file as an address that holds it whole: `data:image/png;base64,…`. */
export function dataAddress(file: Blob): Promise<string> {
  return new Promise((read, failed) => {
    const reader = new FileReader();
    reader.onload = () => read(String(reader.result));
    reader.onerror = () => failed(reader.error ?? new Error('The file could not be read.'));
    reader.readAsDataURL(file);
  });
}

export async function base64Of(file: Blob): Promise<string> {
  return (await dataAddress(file)).replace(/^[^,]*,/, '');
}
