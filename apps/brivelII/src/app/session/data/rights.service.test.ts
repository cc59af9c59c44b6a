/*
 * Checks which rights `RightsService` derives from a user, the current club and the club's labels,
 * and how the route guard waits for them. `setUp` puts three subjects behind the real service, so
 * a test can change one source at a time and read the rights again. The last test also runs the
 * guard while the labels are still unknown.
 */
import { TestBed } from '@angular/core/testing';
import type { AddressLabel, ClubAccess, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { BehaviorSubject } from 'rxjs';
import { expect, it } from 'vitest';
import { requireAnyRight } from '../guards/rights.guard';
import { memberInCurrentClub } from './member-in-current-club';
import { RightsService } from './rights.service';
import { StoredLabelsService } from './stored-labels.service';
import { UserAccountService } from './user-account.service';

const section = { contactLabelId: 5, displayAddressBook: true, parentContactLabelId: 1, deletedDate: -1 };
/**
 * The parent is 5, the id of `section`, so a role on label 6 belongs to a team inside that
 * section.
 */
const team = { contactLabelId: 6, displayTeam: true, parentContactLabelId: 5, deletedDate: -1 };
const on = (contactLabelId: number, name: string, isManager = false) =>
  ({ contactLabelId, deletedTimestamp: -1, clubRole: { name, isManager } }) as AddressLabel;
/**
 * For example, `post('noPayments')` gives `{ clubAccesses: { access: { noPayments: true } } }`,
 * ready to be spread into a user.
 */
const post = (...access: ClubAccess[]) => ({
  clubAccesses: { access: Object.fromEntries(access.map((one) => [one, true])) },
});

/**
 * Without `labels`, the labels start as undefined, which stands for "not loaded yet" and differs
 * from an empty list. The module is reset first, so one test can call this several times.
 */
function setUp(user: object, labels?: object[]) {
  const currentUser = new BehaviorSubject({ addressBookId: 20, ...user } as CurrentUser);
  const currentClub = new BehaviorSubject({ club: 'terns', addressBookId: 20 });
  const known = new BehaviorSubject(labels as ContactLabel[] | undefined);
  TestBed.resetTestingModule().configureTestingModule({
    providers: [
      { provide: UserAccountService, useValue: { member: memberInCurrentClub(currentUser, currentClub) } },
      { provide: StoredLabelsService, useValue: { labels: known } },
    ],
  });
  return { currentUser, currentClub, known, service: TestBed.inject(RightsService) };
}

const administrator = { voucherAdministrator: true };

it.each([
  ['an administrator', administrator, 'canManagePayments canEditProducts'],
  ['one who looks after other things', { ...administrator, address: post('noPayments') }, ''],
  ['a treasurer', { address: post('isTreasurer') }, 'canManagePayments'],
  ['the treasurer of a section', { addressLabels: [on(5, 'Treasurer')] }, 'canManageSectionPayments'],
  ['the same, kept from money', { addressLabels: [on(5, 'Treasurer')], address: post('noPayments') }, ''],
  ['a coach', { addressLabels: [on(6, 'Coach', true)] }, ''],
])('knows the payment rights of %s', (_, user, expected) => {
  const { service } = setUp(user, [section, team]);
  const rights = ['canManagePayments', 'canManageSectionPayments', 'canEditProducts'] as const;
  // The filter keeps the order of `rights`, so the expected text must list the names in that
  // order. An empty text means none of the three.
  expect(rights.filter((right) => service.rights()[right]).join(' ')).toBe(expected);
});

it('distinguishes managers of a section from coaches of its teams', () => {
  const { service } = setUp({ addressLabels: [on(5, 'Chair', true)] }, [section, team]);
  expect(service.rights()).toMatchObject({ isTeamManager: true, sectionManager: true, canPickTeams: true });
  const coach = setUp({ addressLabels: [on(6, 'Coach', true)] }, [section, team]).service.rights();
  expect(coach).toMatchObject({ isTeamManager: true, sectionManager: false, clubAdmin: false });
});

it('does not keep the rights of the previous club', () => {
  const { service, currentClub, currentUser } = setUp(administrator, []);
  // The user still has address book 20 while the club already has 30, so the administrator's right
  // must be gone until a user with 30 arrives.
  currentClub.next({ club: 'gulls', addressBookId: 30 });
  expect(service.rights().clubAdmin).toBe(false);
  currentUser.next({ ...currentUser.value, addressBookId: 30 });
  expect(service.rights().clubAdmin).toBe(true);
});

it('lets people in as soon as one right is certain, and turns them away only when all are known', async () => {
  const run = async (user: object, labels: object[]) => {
    const { known } = setUp(user);
    let answer = '';
    const guard = requireAnyRight('canManagePayments', 'canManageSectionPayments');
    const entered = TestBed.runInInjectionContext(() => guard({} as never, {} as never));
    void (entered as Promise<unknown>).then((is) => (answer = String(is)));
    // A timer runs after the promise callbacks that are already due. If `answer` is still empty
    // then, the guard hasn't decided.
    await new Promise((later) => setTimeout(later));
    const before = answer;
    known.next(labels as ContactLabel[]);
    await new Promise((later) => setTimeout(later));
    return [before, answer];
  };
  expect(await run(administrator, [])).toEqual(['true', 'true']);
  expect(await run({ addressLabels: [on(5, 'Treasurer')] }, [section])).toEqual(['', 'true']);
  // Without any role, the guard may refuse only after the labels have arrived, and then it
  // redirects to the dashboard.
  expect(await run({ addressLabels: [] }, [section])).toEqual(['', '/app/dashboard']);
});
