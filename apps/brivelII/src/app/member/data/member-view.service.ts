import { computed, inject, Injectable, resource, signal, untracked } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import {
  ageGroupOf,
  ageOf,
  fullName,
  isAdultMember,
  isDeclined,
  isDeletedMember,
  isLive,
  isWaiting,
  relativeIds,
} from '@common/members';
import { MEDICAL_TAG } from '@common/registration-options';
import { filterQuestions, registeredSectionIds } from '@common/registration-questions';
import type { AddressLabel, Contact } from '@common/wire/contacts';
import type { RegistrationAgeGroup } from '@common/wire/registration';
import { of, switchMap } from 'rxjs';
import { isMinor, seasonOptInStatus } from './member-page';

/** From where a member's page was opened, as far as it changes what the page offers. */
export type AdminSource =
  '' | 'membersCenter' | 'paymentsCenter' | 'selectionManager' | 'teamPayments' | 'allocate' | 'eventDetail';

/** One member as the signed-in person may see them. A member's page provides it for all its parts. */
@Injectable()
export class MemberViewService {
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly registration = inject(ClubRegistrationOptionsService);
  private readonly contactUtils = inject(ContactUtilsService);

  // The page fills these in.
  readonly contactId = signal(0);
  /** The record that the page was opened with; the address book's holds once it is known. */
  readonly given = signal<Contact | undefined>(undefined);
  readonly adminView = signal(false);
  readonly adminSource = signal<AdminSource>('');

  readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  readonly currentClub = toSignal(this.account.clubService.currentClub, { initialValue: noClub });
  readonly contactLabels = toSignal(this.labels.allContactLabels);
  private readonly currentLabels = toSignal(this.labels.currentContactLabels);
  private readonly everybody = toSignal(this.addressBook.viewAddressBook);

  private readonly known = toSignal(
    toObservable(this.contactId).pipe(
      switchMap((id) => (id ? this.addressBook.getContact(id) : of(undefined))),
    ),
  );
  readonly contact = computed(() => this.known() ?? this.given());
  readonly fullName = computed(() => {
    const contact = this.contact();
    return contact ? fullName(contact) : '';
  });
  readonly guardians = computed(() => this.relatives('guardians'));
  readonly dependants = computed(() => this.relatives('dependants'));

  readonly myAccount = computed(() => this.contactId() === this.currentUser().userAccountId);
  /** The member themselves, and who answers for them. */
  readonly isOwner = computed(
    () =>
      this.myAccount() ||
      relativeIds(this.currentUser().dependants, this.currentClub().addressBookId).includes(this.contactId()),
  );
  /** An administrator of the club, whoever the member is. Some look after other things than members. */
  readonly isVoucherAdministrator = computed(() => this.rights().canManageMembers);
  /** An administrator who also reads the answers that are kept from team managers. */
  readonly seesAllDetails = computed(() => this.rights().canSeeAllDetails);
  /** Makes others administrators. */
  readonly givesRights = computed(() => this.rights().canSetUpClub);
  /** Of the member's payments; some officers are kept from the club's money. */
  readonly canManagePayments = computed(() => this.rights().canManagePayments);
  readonly isSupport = computed(() => this.currentClub().club === 'support');

  private readonly me = toSignal(inject(UserAccountService).member);
  private readonly asked = computed(() => ({ contact: this.contact(), user: this.me() }));
  private readonly manages = toSignal(
    toObservable(this.asked).pipe(
      switchMap(({ user, contact }) =>
        user && contact
          ? this.labels.amIManagerOfThis(user.addressLabels, user, placesOf(contact), undefined, true)
          : of(undefined),
      ),
    ),
  );
  /** Looks after a team of the member. Parents who aren't on it themselves show their details to no coach. */
  readonly isManager = computed(() => !!this.manages());
  /** Until then nobody is told that something isn't for them. */
  readonly isReaderKnown = computed(() => this.manages() !== undefined);

  readonly age = computed(() => ageOf(this.contact()?.dob));
  readonly isMinor = computed(() => ageGroupOf(this.contact() ?? {}) === 'under18');
  private readonly isOfAge = computed(() => {
    const contact = this.contact();
    return !!contact && isAdultMember(contact);
  });
  /** Whoever manages a child reaches the guardians, not the child. */
  readonly showsReach = computed(() => this.isOwner() || (this.isManager() && this.isOfAge()));
  readonly isDeleted = computed(() => {
    const contact = this.contact();
    return !!contact && isDeletedMember(contact);
  });
  readonly isWaiting = computed(() => {
    const contact = this.contact();
    return !!contact && isWaiting(contact);
  });
  readonly isDeclined = computed(() => {
    const contact = this.contact();
    return !!contact && isDeclined(contact);
  });
  /** The club entered them, and they never signed up. */
  readonly isContactAccount = computed(() => !!this.contact()?.address.contactAccount);
  readonly isVerifiedElsewhere = computed(
    () => this.isContactAccount() && (this.contact()?.verifiedClubCount ?? 0) > 0,
  );

  /** How those see the member who look after them. */
  readonly isManagerView = computed(
    () =>
      this.adminView() ||
      !['', 'eventDetail'].includes(this.adminSource()) ||
      this.isSupport() ||
      this.isManager(),
  );
  readonly inAdminCentre = computed(
    () => this.adminView() && ['membersCenter', 'paymentsCenter'].includes(this.adminSource()),
  );
  readonly isPicking = computed(() => this.adminSource() === 'selectionManager');

  readonly hasLabels = computed(() => !!this.currentLabels());
  readonly usersContactLabels = computed(() =>
    this.contactUtils
      .getUserContactLabels(this.contact() ?? {}, this.currentLabels() ?? [])
      .filter(({ contactLabel }) => isLive(contactLabel)),
  );
  readonly teams = computed(() => {
    const contact = this.contact();
    return contact
      ? this.contactUtils.calcTeams(contact, this.currentLabels() ?? [], this.currentClub().addressBookId)
      : '';
  });
  readonly seasonId = computed(() => Math.max(0, this.currentClub().requireOptInSeasonId ?? 0));
  readonly seasonOptInStatus = computed(() => seasonOptInStatus(this.contact()?.address, this.seasonId()));

  /** Who may see what the member answered to the club; the server holds it so, too. */
  readonly seesAnswers = computed(() => this.isOwner() || this.isManager() || this.seesAllDetails());
  /** Fresh at every opening, and in memory only: they may say what somebody is allergic to. */
  private readonly asking = resource({
    params: shallowEqualComputed(() => {
      const ready = this.contact() && !this.isDeleted() && this.seesAnswers() && this.currentLabels()?.length;
      const { club, editedRegistrationOptions: edited } = this.currentClub();
      return ready ? { id: this.contactId(), club, edited } : undefined;
    }),
    loader: ({ params: { id } }) =>
      this.registration.getClubRegistrationOptions(untracked(this.currentClub), true, id),
  });
  /** The newest, and until they come, or without a network, what was last heard. */
  private readonly questions = computed(() => {
    const fresh = this.asking.hasValue() && this.asking.value();
    return fresh || (this.seesAnswers() ? this.registration.heldAnswers(this.contactId()) : undefined);
  });
  /** For the first time: what is only refreshed stays in sight. */
  readonly awaitsAnswers = computed(
    () =>
      (this.currentClub().editedRegistrationOptions ?? 0) > 0 &&
      this.seesAnswers() &&
      !this.isDeleted() &&
      !this.answers() &&
      (!this.currentLabels() || this.asking.status() === 'loading'),
  );
  /** An allergy that couldn't be read is not "none". */
  readonly lacksAnswers = computed(
    () =>
      !this.asking.isLoading() &&
      this.asking.hasValue() &&
      this.asking.value() === false &&
      !this.questions(),
  );
  /** The club's questions that concern the member, with the answers; undefined while they load. */
  readonly answers = computed(() => {
    const contact = this.contact();
    const questions = this.questions();
    if (!contact || !questions || this.isDeleted()) return undefined;

    const club = this.currentClub();
    const sections = registeredSectionIds(contact, questions, this.currentLabels() ?? []);
    const of = (ageGroup: RegistrationAgeGroup) =>
      filterQuestions(questions, { ageGroup, live: true, sections, club, noStatements: true });
    const roles = contact.addressLabels.filter(isLive).map(({ clubRole }) => clubRole);
    if (isMinor(ageOf(contact.dob, club.registrationSettings?.juniorCutOffDate))) return of('JUNIORS');
    if (!roles.some(({ name }) => name === 'Guardian')) return of('ADULTS');

    // Clubs have names of their own for those who play.
    const both = [...of('GUARDIANS'), ...(roles.some(({ isPlayer }) => isPlayer) ? of('ADULTS') : [])];
    return [...new Map(both.map((question) => [question.registrationOptionId, question])).values()];
  });
  readonly contactWithAnswers = computed(() => {
    const contact = this.contact();
    const answers = this.answers() ?? [];
    return (
      contact && {
        ...contact,
        registrationOptions: { checked: Date.now(), liveQuestions: answers.length, answers },
      }
    );
  });
  readonly hasEmergency = computed(() => !!this.answers()?.some(({ tag }) => tag === MEDICAL_TAG));

  refreshAnswers(): void {
    this.asking.reload();
  }

  private relatives(kind: 'guardians' | 'dependants'): Contact[] {
    // Who isn't known yet is fetched, and comes with the list.
    if (!this.everybody()) return [];
    const ids = relativeIds(this.contact()?.[kind], this.currentClub().addressBookId);
    return ids.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
  }
}

/** Who waits to join is looked after by the managers of the team that they hope for. */
function placesOf({ addressLabels, address }: Contact): AddressLabel[] {
  const contactLabelId = Number(address.waitingData?.groupToJoin) || 0;
  const [any] = addressLabels;
  return any && contactLabelId ? [...addressLabels, { ...any, contactLabelId }] : addressLabels;
}
