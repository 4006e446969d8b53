/** How the window moves to what it shows: at once for whoever asked their system for less motion. */
export const gliding = (): ScrollBehavior => (matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth');
