/*
 * Runs post creation end to end for a signed-in club user and checks the sections and rendered
 * texts that come out. It is one long scenario: the away match found first feeds the result, photo
 * and line-up checks, and the players of that line-up feed the profile, squad and change-of-match
 * checks. Time is faked, so calls that wait on timers are started, the clock is moved on, and only
 * then is the promise awaited. The method stubs come near the end, because the earlier steps need
 * the real services.
 */
import { TestBed } from '@angular/core/testing';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { Environment } from '@common/environment';
import { hasScore } from '@common/scores';
import type { ClubMedia } from '@common/wire/media';
import { expect, it, vi } from 'vitest';
import { mediaOf } from '../../../../../server/src/shared/media';
import { signIn } from '../../../../../server/src/testing/device';
import { GraphicFixturesService } from './graphic-fixtures.service';
import { NewPostService, updatePickedPlayers } from './new-post.service';
import { RenderModificationsService } from './render-modifications.service';
import { sectionOf, withChangedSection } from './sections';

it('fills in the match, its score, its players, the club’s colours and the person on a photo', async () => {
  // Has to come before the sign-in, so that timers started from there on follow the fake clock.
  vi.useFakeTimers();
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const calendar = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const { clubService, getCurrentUser } = TestBed.inject(UserAccountService);
  const club = clubService.getCurrentClub();
  // The match needs a score and must be away, because the rendered texts are compared with exactly
  // those values below.
  const event = calendar.events.find(
    (one) => one.eventType === 'Fixture' && hasScore(one) && one.homeFixture === 'Away',
  )!;
  const posts = TestBed.inject(NewPostService);

  const making = posts.createPost('result', club, getCurrentUser(), { event });
  await vi.advanceTimersByTimeAsync(2000);
  const result = await making;
  const renderer = TestBed.inject(RenderModificationsService);
  const written = renderer.buildModifications(result, club, { forPreview: true });
  expect(written).toMatchObject({
    'opponent.text': event.opponent,
    'homeScore.text': String(event.homeScore),
    'awayScore.text': String(event.awayScore),
    'homeFixture.text': 'Away',
  });
  expect(written['teamName.text']).toBeTruthy();
  // A score can also be a JSON string. The sentence of its override is what ends up in the scorers
  // text, in place of a text made from the 118 runs.
  const homeScore = '{"runs":118,"override":{"result":"win","sentence":"Won by 3 wickets"}}';
  const { modifications } = sectionOf(result, 'EventInfo')!.data;
  // The other modifications are spread in first, so that only the home score differs from the post
  // made above.
  const cricket = withChangedSection(result, 'EventInfo', {
    modifications: { ...modifications!, homeScore },
  });
  expect(renderer.buildModifications(cricket, club, { forPreview: true })['scorers.text']).toBe(
    'Won by 3 wickets',
  );

  // Somebody deletes the latest photo of the match after the library was loaded here.
  const library = mediaOf(device.world);
  const photo = [...library.values()].find(({ mimeType }) => mimeType.startsWith('image/'))!;
  const shows = { targetType: 'EVENT_FIXTURE', targetId: event.eventFixtureId };
  // Changes the library's own entry in place. The creation time and the tag make it the newest
  // photo of this match, so the post should choose it.
  Object.assign(photo, { created: Date.now(), resourceTags: [shows] });
  const opening = TestBed.inject(ClubMediaService).refreshMedia();
  await vi.advanceTimersByTimeAsync(1000);
  await opening;
  // Makes a fresh post on each call and gives the id of its photo, or undefined if it has none.
  // The library isn't refreshed between the two calls, so the second one has to cope with a list
  // loaded before the deletion.
  const photoOf = async () => {
    const next = posts.createPost('result', club, getCurrentUser(), { event });
    await vi.advanceTimersByTimeAsync(2000);
    return sectionOf(await next, 'Media')?.data.clubMedia?.clubMediaId;
  };
  expect(await photoOf()).toBe(photo.clubMediaId);
  library.delete(photo.clubMediaId);
  expect(await photoOf()).not.toBe(photo.clubMediaId);

  const lineUp = posts.createPost('teamsheet', club, getCurrentUser(), { event });
  await vi.advanceTimersByTimeAsync(2000);
  const teamsheet = await lineUp;
  const players = sectionOf(teamsheet, 'Players')?.data.teamsheet ?? [];
  expect(players.length).toBeGreaterThan(5);

  const [{ userAccountId: targetId } = {}] = players;
  const resourceTags = [{ targetType: 'USER_ACCOUNT', targetId }];
  const clubMedia = { clubMediaId: 7, resourceTags } as unknown as ClubMedia;
  // The default tags name the first player of the line-up. An empty array is not replaced by the
  // default, so it stands for a photo with nobody tagged.
  const shown = async (type: 'profile' | 'squad', tags = resourceTags) => {
    const medium = { ...clubMedia, resourceTags: tags } as ClubMedia;
    const made = posts.createPost(type, club, getCurrentUser(), { clubMedia: medium });
    await vi.advanceTimersByTimeAsync(2000);
    return made;
  };
  const player = sectionOf(await shown('profile'), 'Profile')?.data.modifications;
  expect(player).toMatchObject({ baseUserAccountId: targetId, clubMedia: { clubMediaId: 7 } });
  // With nobody tagged the photo is still used, and the person's id falls back to 0.
  const nobody = sectionOf(await shown('profile', []), 'Profile')?.data.modifications;
  expect(nobody).toMatchObject({ baseUserAccountId: 0, clubMedia: { clubMediaId: 7 } });
  const squad = sectionOf(await shown('squad'), 'Players')?.data.teamsheet;
  // An array has to match in length too, so the squad holds just the tagged player, with the photo
  // attached to them.
  expect(squad).toMatchObject([{ userAccountId: targetId, clubMedia: { clubMediaId: 7 } }]);

  // Two children have asked to join the team, but the club hasn't accepted them yet.
  const { teamId, name } = device.world.teamsOf('saltmarsh').find((one) => one.name === 'Under 12 Otters')!;
  const unpicked = { ...event, eventFixtureId: -1, contactLabelIds: [teamId] };
  // A squad can start from a team or from a match. The match has the id -1 and no picked players,
  // so its names have to come from the team in its contact labels.
  for (const start of [{ team: { contactLabelId: teamId, name } }, { event: unpicked }]) {
    const ofTeam = posts.createPost('squad', club, getCurrentUser(), start);
    await vi.advanceTimersByTimeAsync(2000);
    const names = sectionOf(await ofTeam, 'Players')?.data.teamsheet?.map(({ firstName }) => firstName);
    expect(names).toContain('Sami');
    expect(names).not.toContain('Laila');
  }

  // A new match replaces the players of the previous one, even if the user has reordered the list.
  const next = calendar.events.find(
    (one) => one.eventType === 'Fixture' && one.contactLabelIds[0] !== event.contactLabelIds[0],
  )!;
  // Gives the player list for a change of match. Undefined means that the present list stays as it
  // is, while an empty array clears it.
  const coming = async (before: typeof teamsheet, match?: typeof next) => {
    const asked = posts.getDataForMatch(match, before);
    await vi.advanceTimersByTimeAsync(4000);
    return (await asked).Players?.teamsheet;
  };
  const idsOf = (people: typeof players = []) => people.map(({ userAccountId }) => userAccountId);
  const others = (await coming(teamsheet, next)) ?? [];
  expect(others.length).toBeGreaterThan(1);
  expect(idsOf(others)).not.toContain(targetId);
  const byHand = { firstName: 'Ada', lastName: 'Abara' };
  // This player is in both line-ups. The changed shirt number shows whether the edited row
  // survives or is swapped for a new one.
  const again = { ...others[1]!, shirtNumber: '99' };
  const changed = withChangedSection(teamsheet, 'Players', {
    teamsheet: [byHand, again, ...players.slice(1)],
    pickedIds: idsOf([...players, again]) as number[],
  });
  // Ada isn't among the picked ids, so she stays. The shared player stays with number 99 and isn't
  // added twice. The remaining old players were picked for the previous match and give way to
  // those of the next one.
  const [first, second, ...more] = (await coming(changed, next)) ?? [];
  expect([first, second]).toEqual([byHand, again]);
  expect(idsOf(more)).toEqual(idsOf(others).filter((id) => id !== again.userAccountId));
  // With no picked ids, both rows count as the user's own choice.
  const ownChoice = withChangedSection(teamsheet, 'Players', {
    teamsheet: [byHand, players[0]!],
    pickedIds: [],
  });
  expect(await coming(ownChoice, next)).toBeUndefined();
  // Without a match, there are no players.
  expect(await coming(teamsheet)).toEqual([]);
  // Nobody is picked yet for the next match, so a reordered list is kept.
  const later = { ...event, eventFixtureId: -1 };
  const ordered = withChangedSection(teamsheet, 'Players', { teamsheet: [...players].reverse() });
  expect([await coming(teamsheet, later), await coming(ordered, later)]).toEqual([[], undefined]);
  // The list isn't kept if the match is another team's.
  expect(await coming(ordered, { ...next, eventFixtureId: -1 })).toEqual([]);
  // A list that only changed because the coach picked other players doesn't count as edited.
  const sheet = updatePickedPlayers(
    sectionOf(teamsheet, 'Players')!.data,
    [again, ...players.slice(1)].reverse(),
  );
  // The order is reversed here as well, yet the list is cleared and not kept, because the change
  // went through updatePickedPlayers.
  expect(await coming(withChangedSection(teamsheet, 'Players', sheet), later)).toEqual([]);

  // There are no matches at the weekend, but some in the week before.
  const fixtures = TestBed.inject(GraphicFixturesService);
  const none = { fixtures: [], sections: [], sectionIdByMatch: new Map<number, number>() };
  // The first answer is for the weekend, the second for the week before. After these two the spy
  // calls the real method again, which the check of the sample match needs.
  const asked = vi.spyOn(fixtures, 'getMatchesBetween').mockResolvedValueOnce(none);
  asked.mockResolvedValueOnce({ ...none, fixtures: [next] });
  const list = sectionOf(await posts.createPost('fixtures', club, getCurrentUser()), 'Events')?.data;
  expect(list).toMatchObject({
    ...fixtures.getWeek(false),
    eventsList: [{ eventFixturedId: next.eventFixtureId }],
  });

  // The sample match of a new club isn't offered.
  const sample = { ...next, eventFixtureId: 1, locationAddress: Environment.demoFixture.europeanVenue };
  // This stub stays for the rest of the test and returns both matches whatever is asked, so
  // leaving out the sample is up to getMatchesBetween.
  vi.spyOn(calendar, 'getClubEvents').mockResolvedValue([sample, next] as (typeof next)[]);
  const offered = await fixtures.getMatchesBetween('2026-06-13', '2026-06-14');
  expect(offered && offered.fixtures.map(({ eventFixtureId }) => eventFixtureId)).toEqual([
    next.eventFixtureId,
  ]);

  // The winner is found from the score, even if the text of the league doesn't name them.
  const awayScore = '{"runs":117}';
  // The home score is the JSON from above, so 118 runs stand against 117, and its override says
  // win too.
  const { fixtures: played } = await fixtures.prepareForGraphic([{ ...event, homeScore, awayScore }]);
  expect(played[0]?.result).toBe('win');
});
