import type { EventFixture } from '@common/wire/events';
import { DateTime } from 'luxon';
import type { Session } from '../handlers';
import { areaState } from '../world';
import { aboutEvent, notificationsOf } from '../newsfeed/notifications';
import type { EventView } from './view';

/** What happened to an event, as the app words it. */
type News = 'firstPrompt' | 'edited' | 'cancelled' | 'selected' | 'dropped';

/** How long the invitation to a new event waits for others of its series, which go into the same letter. */
const SERIES_PAUSE = 3000;

interface Waiting {
  events: string[];
  timer?: ReturnType<typeof setTimeout>;
}
const waitingOf = areaState(() => new Map<string, Waiting>());

/** Writes to the invited people, or the given ones, and notes it in their app. Of children their parents hear, too. */
export function tell(
  { calendar, labels }: EventView,
  { world, club, clubRecord, user }: Session,
  event: EventFixture,
  text: string,
  name: News,
  userIds: Iterable<number> = calendar.placesOf(event).keys(),
  isNew = false,
  /** What else these people read, for whom somebody gets the letter. */
  more: (people: number[]) => string | undefined = () => undefined,
): void {
  /** By who reads it: whom it concerns, themselves or their children. */
  const readers = new Map<number, number[]>();
  const concerns = (reader: number, id: number) => readers.set(reader, [...(readers.get(reader) ?? []), id]);
  const asked = new Set(userIds);
  const places = calendar.placesOf(event);
  for (const id of asked) {
    const { email, mobiles = [] } = world.accounts.get(id) ?? {};
    const guardians = world.membership(club, id)?.guardianIds ?? [];
    for (const guardian of guardians) concerns(guardian, id);
    // Who is on the team for a child's sake is asked about the child.
    const isForChild =
      places.get(id)?.roleInTeam === 'Guardian' &&
      [...asked].some((child) => world.membership(club, child)?.guardianIds.includes(id));
    if ((email || mobiles.length) && !isForChild) concerns(id, id);
  }
  const at = (time: number) => DateTime.fromMillis(time, { zone: clubRecord.timezone, locale: 'en-GB' });
  const times = [
    ...(event.matchTime > 0 ? [at(event.matchTime).toFormat('HH:mm')] : []),
    ...(event.meetTime > 0 ? [`meet ${at(event.meetTime).toFormat('HH:mm')}`] : []),
  ];
  const place = [event.locationAddress?.venueName, event.matchLocation].filter(Boolean).join(', ');
  const teams = event.contactLabelIds.flatMap((id) => labels.get(id)?.name ?? []).join(', ');
  const isFar = Math.abs(event.startDate - Date.now()) > 180 * 86_400_000;
  const day = at(event.startDate).toFormat(isFar ? 'cccc d LLLL yyyy' : 'cccc d LLLL');
  const when = [[day, ...times].join(', '), teams, place].filter(Boolean).join(' · ');
  const about = `${when}\n${world.origin}/app/events/goto/${club}/${event.eventFixtureId}`;
  for (const [id, people] of readers) {
    if (id === user.userAccountId) continue;
    const dependants = people.filter((one) => one !== id);
    const names = dependants.flatMap((one) => world.accounts.get(one)?.firstName ?? []);
    const line = addressed(text, names, people.includes(id));
    const { email, mobiles = [] } = world.accounts.get(id) ?? {};
    const [mobile] = mobiles;
    const write = (events: string[]) => {
      const letter = [line, ...events, more([id, ...dependants])].filter(Boolean).join('\n\n');
      if (email) world.outbox.mail(email, event.title, letter, clubRecord);
      else if (mobile) world.outbox.text(mobile.number, letter);
    };
    if (isNew)
      inSeries(waitingOf(world), [club, user.userAccountId, id, event.title, line].join('\n'), about, write);
    else write([about]);
    const news = { ...aboutEvent(event), ...(dependants.length && { dependants }) };
    notificationsOf(world).add(id, club, name, [user.userAccountId], Date.now(), news);
  }
}

/** The title of a match is only whom it is against. */
export const spoken = ({ title }: Pick<EventFixture, 'title'>) =>
  title.startsWith('vs ') ? `The match ${title}` : title;

export const invitationTo = ({ title }: Pick<EventFixture, 'title'>) =>
  title.startsWith('vs ') ? `Can you play ${title}?` : `Can you come to ${title}?`;

/** "Can you come?" asks a parent whether Umar can, and maybe they themselves. */
export function addressed(text: string, names: string[], isForReader: boolean): string {
  if (!names.length) return text;
  const all = [...(isForReader ? ['you'] : []), ...names];
  const who = new Intl.ListFormat('en-GB').format(all);
  const start = who.charAt(0).toUpperCase() + who.slice(1);
  return text
    .replace(/^You are\b/, `${start} ${all.length > 1 ? 'are' : 'is'}`)
    .replace(/^Can you\b/, `Can ${who}`);
}

function inSeries(
  waiting: Map<string, Waiting>,
  series: string,
  about: string,
  write: (events: string[]) => void,
): void {
  const letter = waiting.get(series) ?? { events: [] };
  letter.events.push(about);
  clearTimeout(letter.timer);
  letter.timer = setTimeout(() => {
    waiting.delete(series);
    write(letter.events);
  }, SERIES_PAUSE);
  letter.timer.unref();
  waiting.set(series, letter);
}
