import { provide, type ServerFeature } from '#core/server/feature.ts';
import { companies as companiesService } from './door.ts';
import { makeHierarchy } from './hierarchy.ts';

export const companies: ServerFeature = {
  services: [provide(companiesService, makeHierarchy)],
};
