import type { SlimFile, StoredFile } from './message.ts';

/** A file whose bytes are not kept: name and size still tell that the mail had it. */
export function withoutBytes(file: StoredFile & { data?: string }): StoredFile {
  const { b64: _bytes, data: _olderBytes, ...marks } = file;
  // A mail knows the length of the base64 text.
  return { ...marks, size: file.cleared ? file.size : Math.floor(file.size * 0.75), cleared: true, hasFile: false };
}

/** What lists need of a mail's files; nothing when it has none. */
export function _zvAttMetaOf(files: unknown): SlimFile[] | undefined {
  if (!Array.isArray(files) || !files.length) return undefined;
  return files.slice(0, 30).map((file: { [key: string]: unknown } | null) => ({
    name: String(file?.['name'] || file?.['filename'] || 'attachment').slice(0, 140),
    mime: String(file?.['mime'] ?? ''),
    size: Number(file?.['size']) || 0,
    inline: file?.['inline'] === true,
    ...(file?.['cleared'] ? { cleared: true as const } : {}),
    ...(file?.['removed'] ? { removed: true as const } : {}),
  }));
}
