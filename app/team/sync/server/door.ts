import { service, type Service } from '#core/server/feature.ts';

export interface Teammates {
  /** The name of the person behind an install id; empty when nobody knows it. */
  _fcNameOf(installId: string): Promise<string>;
}
export const teammates: Service<Teammates> = service('teammates');
