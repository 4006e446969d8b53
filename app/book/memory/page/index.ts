import { panel } from '#core/page/panels.ts';

panel({ key: 'memory', label: 'Memory', icon: 'sparkle', open: async (place) => (await import('./screen.ts')).openMemory(place) });
