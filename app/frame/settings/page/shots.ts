import type { Shot } from '#core/page/shot.ts';

const places = ['me', 'look', 'integrations/crm', 'integrations/advanced', 'security', 'data/storage', 'backup', 'system'];

export const shots: Shot[] = places.map((place) => {
  const [tab = '', sub] = place.split('/');
  return { name: `settings-${sub ?? tab}`, call: ['_handleCmdNavigation', { page: 'config', tab, sub }] };
});
