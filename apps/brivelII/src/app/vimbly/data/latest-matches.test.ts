/*
 * Runs one long scenario against a simulated server and fake timers, to check that an open draft
 * follows the calendar and the sponsors without losing what the person typed. `draft` makes a post
 * that counts as saved, `change` alters the match on the server, and `opened` subscribes to
 * `watchPost` for a while and returns the updated post. The steps share one match and one server
 * state, so their order matters: later checks rely on the time, place and opponent set by earlier
 * ones.
 */
import { TestBed } from '@angular/core/testing';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SponsorsService } from '@app/website/data/sponsors.service';
import { postToSend } from '@common/posts/merge-posts';
import { DAY_MS, HOUR_MS } from '@common/time';
import type { VimblyPost } from '@common/wire/vimbly';
import { expect, it, vi } from 'vitest';
import { eventsOf } from '../../../../../server/src/events/state';
import { signIn } from '../../../../../server/src/testing/device';
import { LatestMatchesService } from './latest-matches.service';
import { type StartData, NewPostService } from './new-post.service';
import { PostUpdater, sectionOf, withChangedSection } from './sections';

it('updates the matches of a draft, and keeps what the person changed', async () => {
  vi.useFakeTimers();
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const calendar = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const { clubService, getCurrentUser } = TestBed.inject(UserAccountService);
  const club = clubService.getCurrentClub();
  const soon = (time: number) => time > Date.now() && time < Date.now() + 14 * DAY_MS;
  const event = calendar.events.find((one) => one.eventType === 'Fixture' && soon(one.startDate))!;
  const kept = eventsOf(device.world)('saltmarsh');
  // Stores a new object on the server instead of altering `event`, so `event` keeps the old values
  // and drafts made from it start outdated.
  const change = (fields: object) => {
    kept.set(event.eventFixtureId, { ...kept.get(event.eventFixtureId)!, ...fields });
  };

  const draft = async (type: 'teamsheet' | 'fixtures', start?: StartData) => {
    const making = TestBed.inject(NewPostService).createPost(type, club, getCurrentUser(), start);
    await vi.advanceTimersByTimeAsync(4000);
    // The id has to be above 0, because the match list and the sponsors are only watched on saved
    // posts. The later check of the players also needs a post without `eventFixture`, as
    // `watchMatch` doesn't load players if there is one.
    return JSON.parse(JSON.stringify({ ...postToSend(await making), vimblyPostId: 7 })) as VimblyPost;
  };
  /** Opens a draft and waits for its updates. */
  const opened = async (post: VimblyPost) => {
    const updater = new PostUpdater(post);
    const found: VimblyPost[] = [];
    const watching = TestBed.inject(LatestMatchesService).watchPost(updater, club);
    // Each result goes back into the updater, because the next change is applied to
    // `updater.value`. This doesn't start the match's watch again, since the match id stays the
    // same.
    const ends = watching.subscribe((next) => {
      found.push(next);
      updater.next(next);
    });
    await vi.advanceTimersByTimeAsync(8000);
    ends.unsubscribe();
    return { post: updater.value, changes: found.length };
  };

  const teamsheet = await draft('teamsheet', { event });
  // The match is still loaded here, but `looksTheSame` holds back a result that would be drawn the
  // same way.
  expect((await opened(teamsheet)).changes).toBe(0);
  const { modifications } = sectionOf(teamsheet, 'EventInfo')!.data;
  const own = withChangedSection(teamsheet, 'EventInfo', {
    modifications: { ...modifications!, opponent: 'The old rivals' },
  });
  const matchTime = event.startDate + HOUR_MS;
  change({ matchTime, opponent: 'Otterbrook', matchLocation: 'Pitch 9', locationAddress: null });
  const later = sectionOf((await opened(own)).post, 'EventInfo')!.data;
  expect(later.modifications).toMatchObject({ matchTime, opponent: 'The old rivals', location: 'Pitch 9' });
  // Changes the opponent a second time. `fromCalendar` now holds "Otterbrook" from the first
  // update, and the person's own text still has to win.
  change({ opponent: 'Otterbrook Town' });
  const last = (await opened(withChangedSection(own, 'EventInfo', later))).post;
  expect(sectionOf(last, 'EventInfo')!.data.modifications?.opponent).toBe('The old rivals');

  // People who can't enter the team's results can still add a result to their own post.
  const told = { ...event, homeScore: '3', awayScore: '0' };
  // Only `told` has the score, not the calendar's match, so the 3 must survive while the time
  // still moves on by an hour.
  const { post: ofPlayer } = await opened(await draft('teamsheet', { event: told, eventInCalendar: event }));
  expect(sectionOf(ofPlayer, 'EventInfo')!.data.modifications).toMatchObject({ homeScore: '3', matchTime });

  // Older posts don't contain the calendar's data.
  const old = (await opened(withChangedSection(own, 'EventInfo', { fromCalendar: undefined }))).post;
  // Without `fromCalendar`, the previous texts are guessed from the post and the latest match, and
  // the outcome has to be the same.
  const shown = { opponent: 'The old rivals', matchTime, location: 'Pitch 9' };
  expect(sectionOf(old, 'EventInfo')!.data.modifications).toMatchObject(shown);

  const people = sectionOf(teamsheet, 'Players')!.data.teamsheet!;
  const [dropped, ...others] = people.map(({ userAccountId = 0 }) => userAccountId);
  const dropping = calendar.dropFromEvent(event.eventFixtureId, dropped!, false);
  // The clock has to move before the promise is awaited, or the test could wait forever for a fake
  // timer.
  await vi.advanceTimersByTimeAsync(1000);
  await dropping;
  const players = sectionOf((await opened(teamsheet)).post, 'Players')!.data.teamsheet!;
  // Somebody must remain in the team, because an empty list of picked players leaves the post
  // unchanged.
  expect(others.length).toBeGreaterThan(1);
  expect(players.map(({ userAccountId }) => userAccountId)).toEqual(others);

  const day = new Date(event.startDate).toISOString().slice(0, 10);
  const list = withChangedSection(await draft('fixtures'), 'Events', {
    startDate: day,
    endDate: day,
    eventsList: [{ type: 'fixture', eventFixturedId: event.eventFixtureId, eventFixture: event }],
  });
  // Opens the original list each time, so the second check doesn't build on the first one's
  // result.
  const rows = async () => sectionOf((await opened(list)).post, 'Events')!.data.eventsList ?? [];
  expect((await rows())[0]?.eventFixture?.opponent).toBe('Otterbrook Town');
  // A cancelled match is no longer among those found for that day, so its row disappears.
  change({ cancelledDate: Date.now() });
  expect(await rows()).toEqual([]);

  const bakery = { uuid: 'bakery', sponsorName: 'The bakery', sponsorImage: '/new.png' };
  const known = { headline: [{ ...bakery, sponsorType: 'Headline' as const }], secondary: [] };
  vi.spyOn(TestBed.inject(SponsorsService), 'getCachedSponsors').mockResolvedValue(known);
  const gone = { uuid: 'gone', sponsorName: 'Old friends', sponsorImage: '/old.png' };
  const sponsored = withChangedSection(teamsheet, 'Sponsors', {
    showSponsors: true,
    sponsorsList: [{ ...bakery, sponsorImage: '/former.png' }, gone],
  });
  const sponsors = sectionOf((await opened(sponsored)).post, 'Sponsors')!.data.sponsorsList;
  // The bakery gets the new logo but no `sponsorType`, because only name and image are copied. The
  // sponsor unknown to the club stays as it was.
  expect(sponsors).toEqual([bakery, gone]);
  const latest = TestBed.inject(LatestMatchesService);
  expect(await latest.findRemovedSponsors(sponsored, club)).toEqual([gone]);
});
