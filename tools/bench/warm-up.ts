import { DAY_MS } from '@common/time';
import { socketPath } from '@common/wire/connection';
import type { serve } from '../../apps/server/src/serve';

const MONTH = 30 * DAY_MS;

/**
 * Requests the events once before the measurements. The local server only creates its demo events at the first request,
 * and this delay would be included in the results.
 */
export async function warmUp({ url, world }: Awaited<ReturnType<typeof serve>>, name: string) {
  const { userAccountId } = world.personNamed(name);
  const userHash = world.createCredential(userAccountId);
  const ask = async (method: string, fields: object) => {
    const metadata = { uuid: crypto.randomUUID() };
    const body = JSON.stringify({ method, userAccountId, userHash, club: 'saltmarsh', metadata, ...fields });
    const headers = { 'content-type': 'application/json' };
    const answer = await fetch(url + socketPath, { method: 'POST', headers, body });
    return ((await answer.json()) as { responseData: Record<string, never> }).responseData;
  };
  const events: { eventFixtureId: number; startDate: number }[] =
    (await ask('syncEvents', { syncTimestamp: -1 }))['eventFixtures'] ?? [];
  const soon = events.filter(({ startDate }) => Math.abs(startDate - Date.now()) < MONTH);
  await ask('eventFixturesUsers', { eventFixtureIds: soon.map(({ eventFixtureId }) => eventFixtureId) });
}
