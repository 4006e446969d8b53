import type { SlimFile } from './message.ts';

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
