/*
 * Checks that a failed request for the family's answers rejects the question instead of resolving
 * it, and that asking again afterwards still works.
 */
import { TestBed } from '@angular/core/testing';
import { ClubService } from '@app/session/data/club.service';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { SeasonQuestionService } from './season-question.service';

beforeEach(() => vi.useFakeTimers());

it('doesn’t treat the question as answered if the answers can’t be loaded', async () => {
  const { enter, user, trouble } = await signIn('Noor Haddad');
  const question = TestBed.inject(SeasonQuestionService);
  enter('brannocs');
  await vi.advanceTimersByTimeAsync(6000);
  const ask = async () => {
    const answer = question.askWhoTakesPart(user.value, TestBed.inject(ClubService).getCurrentClub());
    // The promise can reject while the timers advance, before the test awaits it. This handler
    // prevents an unhandled rejection, and the returned promise still rejects.
    answer.catch(() => undefined);
    await vi.advanceTimersByTimeAsync(3000);
    return answer;
  };
  trouble('getContacts', { refuse: 'The server is tired' });
  await expect(ask()).rejects.toThrow('The server is tired');
  // Now the question appears, and the person postpones it.
  expect(await ask()).toBe(false);
});
