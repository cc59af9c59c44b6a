/*
 * Drops questions at new positions in the registration form of a signed-in club, saves each move
 * through the service, and compares the titles in the returned list with the locally predicted
 * order. The second drop starts from the list that the first one returned.
 */
import { TestBed } from '@angular/core/testing';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import type { RegistrationOption } from '@common/wire/registration';
import { expect, it } from 'vitest';
import { clubRecordForMembers } from '../../../../../server/src/session/clubs';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { filterRegistarOptions, moveDroppedQuestion } from './form-questions';
import { QuestionListService } from './question-list.service';

it('moves a question to where it was dropped, even if the club had no questions of its own', async () => {
  // The changed club has to be in the world before the sign-in, which receives that world.
  const world = new World();
  const club = { ...world.clubs.get('saltmarsh')!, editedRegistrationOptions: 0 };
  world.clubs.set('saltmarsh', club);
  const { enter } = await signIn('Gwenllian Prys-Abercrombie', { world });
  enter('saltmarsh');
  const titles = (options: readonly RegistrationOption[]) => options.map(({ title }) => title);
  const drop = async (options: RegistrationOption[], from: number, to: number) => {
    // Serves twice: it predicts the order, and `saveOrder()` calls it again with the server's list
    // if the first request only added a suggestion.
    const place = (known: readonly RegistrationOption[]) =>
      moveDroppedQuestion(known, filterRegistarOptions(known, 'Registration Form', 'ALL'), from, to);
    const placed = place(options)!;
    // A refused save becomes an empty list, so the comparison of titles fails.
    const saved = (await TestBed.inject(QuestionListService).saveOrder(placed, place)) || [];
    expect(titles(saved)).toEqual(titles(placed.options));
    return saved;
  };
  const registrationOptions = TestBed.inject(ClubRegistrationOptionsService);
  const suggested =
    (await registrationOptions.reloadClubRegistrationOptions(clubRecordForMembers(club))) || [];
  const own = await drop(suggested, 0, 2);
  await drop(own, 3, 1);
});
