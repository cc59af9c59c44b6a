/*
 * Answers picture searches from a small fixed table and draws the pictures themselves as SVG. A
 * search matches the query against the table and returns links on the world’s own origin, each
 * with a table key in its path. When such a link is opened, the second handler takes the key out
 * again and looks up its emoji to draw. The two handlers share only the table and this path
 * format, so they have to change together.
 */
import { FileResponse, type Paths, refuseUnless } from '../handlers';
import type { World } from '../world';

/** The animated pictures with the words by which people can find them. */
const animations: Record<string, [emoji: string, searchWords: string]> = {
  ball: ['⚽', 'football ball goal match kick soccer'],
  hockey: ['🏑', 'hockey stick goal match'],
  rugby: ['🏉', 'rugby ball try match'],
  cricket: ['🏏', 'cricket bat match'],
  trophy: ['🏆', 'trophy cup win winner champion goal'],
  medal: ['🥇', 'medal win winner first'],
  party: ['🎉', 'party celebrate happy birthday yes goal'],
  dance: ['🕺', 'dance party happy yes goal'],
  clap: ['👏', 'clap well done bravo goal great'],
  thumb: ['👍', 'thumbs up yes good great'],
  laugh: ['😂', 'laugh funny lol happy'],
  love: ['❤️', 'love heart thanks thank you'],
  rain: ['🌧️', 'rain wet weather mud'],
  sun: ['☀️', 'sun sunny weather summer'],
  late: ['🏃', 'run running late hurry training'],
  sock: ['🧦', 'sock lost kit'],
  tea: ['☕', 'tea coffee tired morning'],
  chips: ['🍟', 'chips food hungry'],
  sad: ['😭', 'sad cry no lost'],
  facepalm: ['🤦', 'facepalm no oops sorry'],
};

/** Stands in for an external service that finds animated pictures. */
export const gifPaths = (world: World): Paths => ({
  'GET /outside/gifs/v1/gifs/search': ({ query }) => {
    // A missing or blank query becomes one empty word, which every entry contains, so the whole
    // table is found.
    const requestedWords = (query.get('q') ?? '').trim().toLowerCase().split(/\s+/);
    // One matching word is enough, and parts of words count: “go” finds “goal”.
    const results = Object.entries(animations).filter(([, [, searchWords]]) =>
      requestedWords.some((word) => searchWords.includes(word)),
    );
    const offset = Number(query.get('offset') ?? 0);
    // With offset 14 and no limit, the slice runs from 14 to 28, which leaves the last six of 20
    // results.
    const limit = Number(query.get('limit') ?? 14);
    return {
      data: results.slice(offset, offset + limit).map(([name, [, searchWords]]) => {
        const firstTwoWords = searchWords.split(' ').slice(0, 2).join(' ');
        const url = `${world.origin}/outside/gifs/media/${name}/giphy.gif`;
        return { title: `${firstTwoWords} GIF`, images: { downsized_medium: { url } } };
      }),
    };
  },
  'GET /outside/gifs/media/': ({ subpath }) => {
    // “ball/giphy.gif” becomes “ball”.
    const name = subpath.replace('/giphy.gif', '');
    const [emoji] = animations[name] ?? [];
    refuseUnless(emoji, 'We can’t find this picture');
    return new FileResponse('image/svg+xml', drawJumpingEmoji(emoji));
  },
});

/**
 * Both animations last 0.9 seconds, so the shadow is narrowest just when the emoji is at its
 * highest point.
 */
const drawJumpingEmoji = (
  emoji: string,
) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 240 180" width="480" height="360">
  <rect width="240" height="180" fill="#dfe9e2"/>
  <ellipse cx="120" cy="158" rx="46" ry="8" fill="#b9c8be">
    <animate attributeName="rx" values="46;26;46" dur="0.9s" repeatCount="indefinite"/>
  </ellipse>
  <text x="120" y="150" font-size="92" text-anchor="middle">${emoji}
    <animateTransform attributeName="transform" type="translate" values="0 0;0 -34;0 0" dur="0.9s"
      calcMode="spline" keySplines="0.2 0.6 0.4 1;0.6 0 0.8 0.4" repeatCount="indefinite"/>
  </text>
</svg>`;
