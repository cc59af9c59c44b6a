/*
 * Checks how the slides save an answer that has become outdated on the server since it was loaded.
 * The test runs the real services against the test server's data, and writes answers straight into
 * that data to stand for the other parent.
 */
import { Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { expect, it, vi } from 'vitest';
import { questionsAndAnswersOf, storeAnswer } from '../../../../../server/src/registration/questions';
import { clubRecordForMembers } from '../../../../../server/src/session/clubs';
import { signIn } from '../../../../../server/src/testing/device';
import { ClubRegistrationOptionsService } from '../data/club-registration-options.service';
import { QuestionnaireSlidesComponent } from './questionnaire-slides.component';

// These tests don't render the questions.
vi.mock('@app/shared/components/reg-question.component', () => ({
  RegQuestionComponent: Component({ selector: 'app-reg-question', template: '' })(class {}),
}));

it('keeps one parent’s refusal of photos if the other parent has only looked at the question', async () => {
  const { enter, world } = await signIn('Noor Haddad');
  const sami = world.personNamed('Sami Haddad').userAccountId;
  const question = questionsAndAnswersOf(world).questionsByClub.get('saltmarsh')![0]!;
  // Without medical data, saving skips the medical mark, so only the photo permission is left to
  // check.
  Object.assign(question, { type: 'BOOLEAN', medicalData: false, photoPermission: true });
  const say = (booleanValue: boolean, answered: number) =>
    storeAnswer({ world, club: 'saltmarsh' }, question, { userAccountId: sami, booleanValue, answered });
  say(true, Date.now() - 1000);
  enter('saltmarsh');
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  const club = clubRecordForMembers(world.clubs.get('saltmarsh')!);
  const registrationOptions = TestBed.inject(ClubRegistrationOptionsService);
  // The questions have to be loaded between the two answers, so that the slides still hold the
  // earlier yes when they save.
  const questions = (await registrationOptions.reloadClubRegistrationOptions(club, sami)) || [];
  const slides = TestBed.createComponent(QuestionnaireSlidesComponent).componentInstance;
  // The component is never rendered, so its inputs keep their defaults and save reads this
  // replaced list. With no sections set, no question counts as changed, just as if the parent had
  // only looked.
  Object.assign(slides, { questions: () => questions.slice(0, 1) });

  // The refusal gets a later time than the yes, which was dated one second back.
  say(false, Date.now());
  const { addressId, addressBookId } = book.getContactSync(sami)!.address;
  const no = { address: { photoPermission: false } };
  const place = { addressId, addressBookId, targetUserAccountId: sami };
  await book.updateProfileFields({ ...place, updateFields: no });
  expect(await slides.save()).toBe(true);
  // Saving succeeds, but has to end before it copies the loaded yes to the profile.
  expect(book.getContactSync(sami)?.address.photoPermission).toBe(false);
});
