import { spawnSync } from 'node:child_process';
import { expect, it } from 'vitest';

/** These lines compile, but would let any member delete or change any post. */
const ways = [
  'all().find((one) => matchesId(id, one.post.newsfeedPostId));',
  'live.find((one) => matchesId(id, one.post.newsfeedPostId));',
  'feed.forEach((one) => matchesId(id, one.post.newsfeedPostId) && (one.post.deleted = 1));',
  'for (const one of feed.values()) if (matchesId(id, one.post.newsfeedPostId)) one.post.deleted = 1;',
  'for (const [key] of feed) if (matchesId(id, key)) feed.delete(key);',
  'feed.delete(Number(id));',
  'Object.assign(seen.post, { deleted: 1 });',
  'seen.post.postItems.splice(0);',
];
const honest = [
  'published(session).find((one) => matchesId(id, one.post.newsfeedPostId));',
  '[...feed.values()].filter(({ post }) => post.userAccountId === session.userId).find(({ post }) => matchesId(id, post.newsfeedPostId));',
  "Object.assign(post(session, id, 'write').post, { deleted: 1 });",
  '[...seen.post.postItems].sort();',
];

it('reports every line that bypasses the access checks, and no correct line', () => {
  const text = `import { matchesId } from '../record-access';
import type { UntrustedId, Session } from '../handlers';
import { feedOf, post, published } from './feed';
export function ways(session: Session, id: UntrustedId): void {
  const feed = feedOf(session.world);
  const all = () => [...feed.values()];
  const live = all().filter((one) => one.post.deleted < 0);
  const seen = post(session, id, 'see');
`;
  const lines = [...ways, ...honest];
  // ESLint checks the text as if it were this file, because the compiler knows the file. A separate process frees the
  // memory afterwards.
  const place = ['--stdin', '--stdin-filename', 'apps/server/src/newsfeed/handlers.ts', '--format', 'json'];
  const { stdout } = spawnSync(process.execPath, ['node_modules/eslint/bin/eslint.js', ...place], {
    input: `${text}${lines.join('\n')}\n}`,
    encoding: 'utf8',
  });
  const [{ messages }] = JSON.parse(stdout) as [{ messages: { ruleId: string; line: number }[] }];
  const first = text.split('\n').length;
  const reported = messages.filter(({ ruleId }) => ruleId === 'app/around-doors');
  expect([...new Set(reported.map(({ line }) => lines[line - first]))]).toEqual(ways);
}, 300_000);
