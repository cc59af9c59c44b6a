/**
 * Looks up a club's crest by name and wraps it in an SVG of 64 by 72 units. The table holds only
 * the inner shapes, and this outline is shared by the shield-shaped crests.
 */
const shield = 'M32 2c9 5 18 6.5 28 6.500V38c0 15-11 25-28 32C15 63 4 53 4 38V8.500C14 8.5 23 7 32 2z';

/**
 * Each key must equal the name given to `drawCrest`, including its case. The shapes must fit the
 * 64 by 72 view box that is added there.
 */
const drawings: Record<string, string> = {
  saltmarsh: `<path d="${shield}" fill="#8fcbec" stroke="#fff" stroke-width="3"/><path d="M7 37h50c0 13-9 22-25 29C16 59 7 50 7 37z" fill="#7b1e3e"/><path d="M7 43c5 0 5 3 10 3s5-3 10-3 5 3 10 3 5-3 10-3 4 2 8 3M12 53c4 0 4 3 9 3s5-3 10-3 5 3 10 3 4-2 8-3" fill="none" stroke="#8fcbec" stroke-width="2.5"/><path d="M21 31c5 2 10 1 13-3 2-3 2-7 1-10-1-2 1-5 4-5 2 0 4 1 4 3l7 2-7 1c-1 2-2 3-2 6 0 6-4 11-10 12l-1 0z" fill="#3f0d1e"/><path d="M31 35v6M35 34v7" stroke="#3f0d1e" stroke-width="1.8"/>`,
  tern: '<circle cx="32" cy="36" r="30" fill="#0a6b70" stroke="#fff" stroke-width="3"/><path d="M9 42c9-1 14-6 18-14 2 5 5 8 10 9 7-1 12-5 18-13-2 12-8 20-17 22l-7 8-2-7c-8 1-15 0-20-5z" fill="#ffe27a"/>',
  hollowood: `<path d="${shield}" fill="#f26a21" stroke="#fff" stroke-width="3"/><path d="M32 16l9 15h-5l8 13h-9v10h-6V44h-9l8-13h-5z" fill="#0b0c0f"/>`,
  support:
    '<circle cx="32" cy="36" r="30" fill="#1d2433"/><path d="M17 24h30v20H34l-9 8v-8h-8z" fill="#fff"/>',
  brannocs: `<path d="${shield}" fill="#2d4a7c" stroke="#fff" stroke-width="3"/><path d="M14 26c7-3 13-2 18 2 5-4 11-5 18-2v22c-7-3-13-2-18 2-5-4-11-5-18-2z" fill="#fff"/><path d="M32 28v22" stroke="#2d4a7c" stroke-width="2"/>`,
};

/** The crest of a club, or undefined if it has none. */
export function drawCrest(name: string): string | undefined {
  // Inherited keys do not count: without this check, a name such as `constructor` would find a
  // function and put its source text in the SVG.
  return Object.hasOwn(drawings, name)
    ? `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 72">${drawings[name]}</svg>`
    : undefined;
}
