/*
 * Checks WaitingDecisionService together with the simulated server. Each test builds a World with
 * applicants and guardians, and only then signs in, so that the device loads the prepared state.
 * After six seconds of fake time it takes contacts from the address book and passes them to
 * `decide` or `mergeDuplicateChild`. The results are mostly read from the same World, whose
 * memberships change when the server handles the requests.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { firstDefinedValue } from '@common/loadable';
import type { Contact } from '@common/wire/contacts';
import { expect, it, vi } from 'vitest';
import { removeFromClub } from '../../../../../server/src/contacts/leaving-club';
import { Contacts } from '../../../../../server/src/contacts/records';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { questionsAndAnswersOf } from '../../../../../server/src/registration/questions';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { findExistingChild } from './applicants';
import { WaitingDecisionService } from './waiting-decision.service';

it('accepts a child together with the waiting guardian, and shows both in the table of members', async () => {
  vi.useFakeTimers();
  const world = new World();
  const member = (name: string) => world.membership('saltmarsh', world.personNamed(name).userAccountId)!;
  const [laila, wren] = [member('Laila Haddad'), member('Wren Ito')];
  laila.namedGuardianIds = [...laila.namedGuardianIds, wren.userAccountId];
  // `decide` skips guardians who aren't waiting, so without this line it would save just the
  // child.
  wren.waiting = { since: 1, teamId: 0, message: '' };
  const device = await signIn('Gwenllian Prys-Abercrombie', { world });
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);

  const centre = TestBed.inject(PaymentCenterService);
  // Returns 0 both for somebody who hasn't been accepted and for somebody who isn't in the table.
  // The ids are read once before the decision, so that the second reading also covers a table that
  // was in use already.
  const acceptedBy = async ({ userAccountId }: { userAccountId: number }) =>
    (await firstDefinedValue(centre.getMembers())).find((one) => one.userAccountId === userAccountId)?.address
      .acceptedById ?? 0;
  expect([await acceptedBy(laila), await acceptedBy(wren)]).toEqual([0, 0]);
  const child = TestBed.inject(AddressBookService).getContactSync(laila.userAccountId) as Contact;
  expect(await TestBed.inject(WaitingDecisionService).decide(child, 'accept')).toBeTruthy();
  const me = world.personNamed('Gwenllian Prys-Abercrombie').userAccountId;
  expect([await acceptedBy(laila), await acceptedBy(wren)]).toEqual([me, me]);
  // One request for the child and one for the guardian, as `decide` saves each person separately.
  expect(device.asked('updateProfile')).toHaveLength(2);
});

it('doesn’t accept a guardian whom the club has declined together with the child', async () => {
  vi.useFakeTimers();
  const world = new World();
  const { userAccountId } = world.personNamed('Laila Haddad');
  const laila = world.membership('saltmarsh', userAccountId)!;
  const account = world.addAccount({ firstName: 'Karim', lastName: 'Vale', email: 'karim@people.example' });
  const waiting = { since: 1, teamId: 0, message: '' };
  const karim = world.joinClub('saltmarsh', account.userAccountId, { waiting });
  // He is declined but still waiting. Both are needed: `decide` would pass over him anyway if he
  // weren't waiting, and `needsOwnDecision` leaves him out because he is declined and the child
  // isn't.
  directoryOf(world).addresses.set(karim.addressId, { waitingData: { declinedById: 1 } });
  laila.namedGuardianIds.push(karim.userAccountId);
  const device = await signIn('Gwenllian Prys-Abercrombie', { world });
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);

  const [child] = await TestBed.inject(AddressBookService).getMissingContact(userAccountId);
  const accepted = await TestBed.inject(WaitingDecisionService).decide(child!, 'accept');
  expect(accepted && accepted.map(({ firstName }) => firstName)).toEqual(['Laila']);
  expect([laila.waiting, karim.waiting]).toEqual([undefined, waiting]);
});

it('asks before it accepts a father whom the club has removed, also if he has registered a child again', async () => {
  vi.useFakeTimers();
  const world = new World();
  const { userAccountId } = world.personNamed('Rhys Quigley');
  const club = 'saltmarsh';
  // The removal has to come before he joins again with the same account. `confirmRemovedAdults`
  // asks about an adult who is waiting now and whose address says that he was removed before.
  removeFromClub(
    { world, club },
    new Contacts(world, club).contactOf(world.membership(club, userAccountId)!),
  );
  const waiting = { since: 1, teamId: 0, message: '' };
  world.joinClub(club, userAccountId, { waiting });
  const child = world.personNamed('Bilal Quigley');
  const { firstName, lastName, dob } = child;
  // A second account with the name and birthday of a child who is in the club already. Its named
  // guardian is the removed father, so merging the two entries would connect him with the existing
  // child.
  const { userAccountId: twinId } = world.addAccount({ firstName, lastName, dob, email: '' });
  world.joinClub(club, twinId, { waiting, namedGuardianIds: [userAccountId] });
  const device = await signIn('Gwenllian Prys-Abercrombie', { world });
  device.enter(club);
  await vi.advanceTimersByTimeAsync(6000);

  const [father] = await TestBed.inject(AddressBookService).getMissingContact(userAccountId);
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  expect(await TestBed.inject(WaitingDecisionService).decide(father!, 'accept')).toBe(false);
  // One question is enough here: `confirmIfMaybeMember` returns early for an adult, so this one
  // comes from `confirmRemovedAdults`. The answer is no, and `decide` stops before it saves
  // anything.
  expect(confirm).toHaveBeenCalledOnce();
  const book = TestBed.inject(AddressBookService);
  const [twin] = await book.getMissingContact(twinId);
  const member = book.getContactSync(child.userAccountId);
  // Merging asks about the guardians of the second entry before it links the first of them. After
  // a no, the father must be neither a guardian of the existing child nor accepted.
  expect(await TestBed.inject(WaitingDecisionService).mergeDuplicateChild(twin!, member!)).toBe(false);
  expect(world.membership(club, child.userAccountId)?.namedGuardianIds).not.toContain(userAccountId);
  expect(world.membership(club, userAccountId)?.waiting).toBeDefined();
});

it('keeps a father waiting who wants to play, too, if his child is declined', async () => {
  vi.useFakeTimers();
  const world = new World();
  const [{ teamId = 0 } = {}] = world.teamsOf('saltmarsh').filter(({ kind }) => kind === 'team');
  // Adds an account that is waiting to join and has a role in the team. The role decides the
  // outcome: `wantsToPlay` looks for a live player role, which the father gets and the mother
  // doesn't.
  const enter = (firstName: string, role: 'Player' | 'Guardian') => {
    const account = world.addAccount({ firstName, lastName: 'Vega', email: `${firstName}@people.example` });
    const member = world.joinClub('saltmarsh', account.userAccountId, {
      waiting: { since: 1, teamId, message: '' },
    });
    world.assignToTeam(member, teamId, role);
    return member;
  };
  const [child, father, mother] = [
    enter('Leo', 'Player'),
    enter('Pablo', 'Player'),
    enter('Ana', 'Guardian'),
  ];
  child.namedGuardianIds = [father.userAccountId, mother.userAccountId];
  const device = await signIn('Gwenllian Prys-Abercrombie', { world });
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);

  const [applicant] = await TestBed.inject(AddressBookService).getMissingContact(child.userAccountId);
  const decided = await TestBed.inject(WaitingDecisionService).decide(applicant!, 'decline');
  // The applicant comes first, followed by the guardians to whom the decision applied. The father
  // is left out because declining his child says nothing about his own wish to play.
  expect(decided && decided.map(({ firstName }) => firstName)).toEqual(['Leo', 'Ana']);
});

it('connects both parents with a child whom both have registered, and accepts the second one', async () => {
  vi.useFakeTimers();
  const world = new World();
  const sami = world.personNamed('Sami Haddad');
  // The small first letter is intended: the two entries must be recognised as one child although
  // the parents have typed the name differently.
  const again = { firstName: 'sami', lastName: 'Haddad', dob: sami.dob, email: '' };
  const father = world.addAccount({ firstName: 'Yusuf', lastName: 'Haddad', email: 'yusuf@people.example' });
  const waiting = { since: 1, teamId: 0, message: '' };
  const { userAccountId } = world.joinClub('saltmarsh', father.userAccountId, { waiting });
  const twin = world.joinClub('saltmarsh', world.addAccount(again).userAccountId, { waiting });
  twin.namedGuardianIds = [userAccountId];
  const { answers, questionsByClub } = questionsAndAnswersOf(world);
  const [{ registrationOptionId = 0 } = {}] = questionsByClub.get('saltmarsh') ?? [];
  // Answers are stored under the option and the person, so option 3 and account 20 give the key "3
  // 20".
  const answerOf = (id: number) => `${registrationOptionId} ${id}`;
  // Without an answer of the existing child, the text that is found under their key at the end can
  // only have come from the second entry.
  answers.delete(answerOf(sami.userAccountId));
  const answer = { userAccountId: twin.userAccountId, textValue: 'Nut allergy', answered: 1 };
  answers.set(answerOf(twin.userAccountId), answer);
  const device = await signIn('Gwenllian Prys-Abercrombie', { world });
  const book = TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);

  const applicant = book.getContactSync(twin.userAccountId) as Contact;
  const member = findExistingChild(applicant, book.getViewAddressBook());
  expect(member?.userAccountId).toBe(sami.userAccountId);
  // Returns the guardians of the removed entry, which is just the father. The parent who was
  // connected with the child before isn't among them.
  expect(
    await TestBed.inject(WaitingDecisionService).mergeDuplicateChild(applicant, member as Contact),
  ).toHaveLength(1);
  expect(world.membership('saltmarsh', sami.userAccountId)?.guardianIds).toContain(userAccountId);
  // The existing child isn't waiting, so merging also accepts the father at once.
  expect(world.membership('saltmarsh', userAccountId)?.waiting).toBeUndefined();
  expect(world.membership('saltmarsh', twin.userAccountId)).toBeUndefined();
  expect(answers.get(answerOf(sami.userAccountId))?.textValue).toBe('Nut allergy');
  await vi.advanceTimersByTimeAsync(10_000);
  // `mergeDuplicateChild` passes the parent to `saveDecision` as the applicant, too. That is why
  // he gets a confirmation email, which guardians accepted through `decide` don't.
  expect(world.outbox.letters.at(-1)).toMatchObject({ to: father.email });
});

it('merges two entries of a child who are both waiting, and accepts both parents with the child', async () => {
  vi.useFakeTimers();
  const world = new World();
  const enter = (firstName: string, since: number, guardianIds: number[] = []) => {
    // Somebody with guardians is a child, and gets a birthday nine years before the current year:
    // in 2030 this would be 12/03/2021. The child thus stays under 18 whenever the test runs, and
    // both entries share the same birthday.
    const dob = guardianIds.length ? `12/03/${new Date().getFullYear() - 9}` : undefined;
    const account = world.addAccount({ firstName, lastName: 'Vega', email: `${since}@people.example`, dob });
    const member = world.joinClub('saltmarsh', account.userAccountId, {
      waiting: { since, teamId: 0, message: '' },
    });
    member.namedGuardianIds = guardianIds;
    return account.userAccountId;
  };
  const [mother, father] = [enter('Inés', 1), enter('Pablo', 2)];
  // The parents are entered first because the children need their ids. The names differ by an
  // accent, which mustn't keep the entries from matching.
  const [first, second] = [enter('Lucía', 3, [mother]), enter('Lucia', 4, [father])];
  const device = await signIn('Gwenllian Prys-Abercrombie', { world });
  const book = TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);

  const [stays, goes] = [first, second].map((id) => book.getContactSync(id)) as [Contact, Contact];
  // The match works in one direction: the later entry leads to the earlier one, but not the other
  // way round. Otherwise each entry could be merged into the other.
  expect(findExistingChild(stays, [], [stays, goes])).toBeUndefined();
  expect(findExistingChild(goes, [], [stays, goes])).toBe(stays);
  const decisions = TestBed.inject(WaitingDecisionService);
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  // Declining is different: it asks for confirmation whichever of the two entries is chosen. As
  // the answer is no, both are still waiting afterwards.
  for (const entry of [stays, goes]) {
    expect(await decisions.decide(entry, 'decline')).toBe(false);
  }
  expect(confirm).toHaveBeenCalledTimes(2);
  await decisions.mergeDuplicateChild(goes, stays);
  const here = (id: number) => world.membership('saltmarsh', id);
  expect([here(first)?.guardianIds, here(second)]).toEqual([[mother, father], undefined]);
  // The child who stays is still waiting, so merging has connected the father but hasn't accepted
  // him.
  expect(here(father)?.waiting).toBeDefined();
  // The contact is looked up again, because `decide` takes the guardians from the contact it is
  // given, and the father was added after `stays` was read. `confirm` still answers no, so this
  // also shows that nothing is asked once the second entry is gone.
  await decisions.decide(book.getContactSync(first) as Contact, 'accept');
  expect([mother, father, first].map((id) => here(id)?.waiting)).toEqual([undefined, undefined, undefined]);
});
