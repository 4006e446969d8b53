import { panel } from '#core/page/panels.ts';

panel({ key: 'privacy', label: 'Privacy', icon: 'shield', open: async (place) => (await import('./outbound.ts')).openOutbound(place) });
