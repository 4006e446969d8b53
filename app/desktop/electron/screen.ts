import { desktopCapturer, shell, systemPreferences } from 'electron';
import type { Screen } from '../platform.ts';

const settings = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture';

export function screenOf(os: NodeJS.Platform): Screen | undefined {
  if (os !== 'darwin') return undefined;
  const access = (): string => systemPreferences.getMediaAccessStatus('screen');
  return {
    access,
    requestAccess() {
      // The system asks once, when somebody first looks. After that only its settings help.
      if (access() === 'denied') void shell.openExternal(settings);
      else desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 0, height: 0 } }).catch(() => {});
    },
    async windows(size) {
      const found = await desktopCapturer.getSources({
        types: ['window'],
        thumbnailSize: size ?? { width: 0, height: 0 },
        fetchWindowIcons: false,
      });
      return found.map(({ id, name, thumbnail }) => ({
        id,
        title: name,
        ...(size && !thumbnail.isEmpty() && { picture: { png: thumbnail.toPNG(), ...thumbnail.getSize() } }),
      }));
    },
  };
}
