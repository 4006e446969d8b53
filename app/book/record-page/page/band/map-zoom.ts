/** The parts of Apple's map library that zooming needs. */
interface Span {
  latitudeDelta: number;
  longitudeDelta: number;
}
interface MapKit {
  CoordinateSpan: new (latitude: number, longitude: number) => Span;
  CoordinateRegion: new (center: unknown, span: Span) => unknown;
}
interface Drawn {
  region: { center: unknown; span: Span };
  setRegionAnimated(region: unknown, animated: boolean): void;
}

const factor = 1.6;

/** Widens what the map in an element shows, or narrows it when `direction` is not positive. */
export function _rcxZoom(elementId: string, direction: number): void {
  const map = (document.getElementById(elementId) as (HTMLElement & { _mkMap?: Drawn }) | null)?._mkMap;
  const { mapkit } = window as unknown as { mapkit?: MapKit };
  if (!map || !mapkit) return;
  try {
    const { center, span } = map.region;
    const by = direction > 0 ? factor : 1 / factor;
    const latitude = Math.max(0.0008, Math.min(120, span.latitudeDelta * by));
    const longitude = Math.max(0.0008, Math.min(300, span.longitudeDelta * by));
    map.setRegionAnimated(new mapkit.CoordinateRegion(center, new mapkit.CoordinateSpan(latitude, longitude)), true);
  } catch (error) {
    console.warn('[page] the map did not zoom:', error);
  }
}
