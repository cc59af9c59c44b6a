import type { EventFixture } from '@common/wire/events';
import type { Session } from '../handlers';
import type { EventView } from './view';

/** Mails the invited people, or the given ones. For children their parents get it. */
export function tell(
  { calendar }: EventView,
  { world, club, user }: Session,
  event: EventFixture,
  text: string,
  userIds: Iterable<number> = calendar.placesOf(event).keys(),
): void {
  const readers = new Set(
    [...userIds].flatMap((id) =>
      world.accounts.get(id)?.email ? [id] : (world.membership(club, id)?.guardianIds ?? []),
    ),
  );
  for (const id of readers) {
    const { email } = world.accounts.get(id) ?? {};
    if (email && id !== user.userAccountId) world.outbox.mail(email, event.title, text);
  }
}
