import { TestBed } from '@angular/core/testing';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { hasScore } from '@common/scores';
import { expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { NewPostService } from './new-post.service';
import { RenderModificationsService } from './render-modifications.service';
import { sectionOf } from './sections';

it('begins with the match, its score, its line-up and the club’s colours', async () => {
  vi.useFakeTimers();
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const calendar = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const { clubService, getCurrentUser } = TestBed.inject(UserAccountService);
  const club = clubService.getCurrentClub();
  const event = calendar.events.find(
    (one) => one.eventType === 'Fixture' && hasScore(one) && one.homeFixture === 'Away',
  )!;
  const posts = TestBed.inject(NewPostService);

  const making = posts.make('result', club, getCurrentUser(), { event });
  await vi.advanceTimersByTimeAsync(2000);
  const result = await making;
  const written = TestBed.inject(RenderModificationsService).build(result, club, true);
  expect(written).toMatchObject({
    'opponent.text': event.opponent,
    'homeScore.text': String(event.homeScore),
    'awayScore.text': String(event.awayScore),
    'homeFixture.text': 'Away',
  });
  expect(written['teamName.text']).toBeTruthy();

  const lineUp = posts.make('teamsheet', club, getCurrentUser(), { event });
  await vi.advanceTimersByTimeAsync(2000);
  const teamsheet = await lineUp;
  expect(sectionOf(teamsheet, 'Players')?.data.teamsheet?.length).toBeGreaterThan(5);
});
