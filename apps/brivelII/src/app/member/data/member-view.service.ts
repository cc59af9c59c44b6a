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

/** Where a member's page was opened, if this changes what the page offers. */
export type AdminSource =
  '' | 'membersCenter' | 'paymentsCenter' | 'selectionManager' | 'teamPayments' | 'allocate' | 'eventDetail';

/**
 * A member, and what the signed-in person may see and do. Each member's page has its own instance, which all of its
 * parts use.
 */
@Injectable()
export class MemberViewService {
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly registration = inject(ClubRegistrationOptionsService);
  private readonly contactUtils = inject(ContactUtilsService);

  // These signals are set by the page.
  readonly contactId = signal(0);
  /** The member as they were passed to the page. It is used until the address book has loaded them. */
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
  /** True for the member and their guardians. */
  readonly isOwner = computed(
    () =>
      this.myAccount() ||
      relativeIds(this.currentUser().dependants, this.currentClub().addressBookId).includes(this.contactId()),
  );
  /** True if the reader can manage all members of the club. Some administrators have other tasks. */
  readonly isVoucherAdministrator = computed(() => this.rights().canManageMembers);
  /** True if the reader can also see the answers that are hidden from team managers. */
  readonly seesAllDetails = computed(() => this.rights().canSeeAllDetails);
  /** True if the reader can make others administrators. */
  readonly givesRights = computed(() => this.rights().canSetUpClub);
  /** True if the reader can manage payments. Some officers of the club can't. */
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
  /** True if the reader manages one of the member's teams. Parents who aren't on the team themselves don't count. */
  readonly isManager = computed(() => !!this.manages());
  /**
   * True once the reader's rights for this member are known. Before that, nothing is hidden because of missing rights.
   */
  readonly isReaderKnown = computed(() => this.manages() !== undefined);

  readonly age = computed(() => ageOf(this.contact()?.dob));
  readonly isMinor = computed(() => ageGroupOf(this.contact() ?? {}) === 'under18');
  private readonly isOfAge = computed(() => {
    const contact = this.contact();
    return !!contact && isAdultMember(contact);
  });
  /**
   * Whether the reader sees the email address and phone number. Managers don't see those of children, and write to the
   * guardians instead.
   */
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
  /** True if the club has added this member, but they have never opened the club. */
  readonly isContactAccount = computed(() => !!this.contact()?.address.contactAccount);
  readonly isVerifiedElsewhere = computed(
    () => this.isContactAccount() && (this.contact()?.verifiedClubCount ?? 0) > 0,
  );

  /** True if the page is shown as managers see it. */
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

  /** True if the reader may see the member's answers to the club's questions. The server checks the same. */
  readonly seesAnswers = computed(() => this.isOwner() || this.isManager() || this.seesAllDetails());
  /** The answers are loaded each time the page opens, and never stored on the device. They can contain medical data. */
  private readonly asking = resource({
    params: shallowEqualComputed(() => {
      const ready = this.contact() && !this.isDeleted() && this.seesAnswers() && this.currentLabels()?.length;
      const { club, editedRegistrationOptions: edited } = this.currentClub();
      return ready ? { id: this.contactId(), club, edited } : undefined;
    }),
    loader: ({ params: { id } }) =>
      this.registration.getClubRegistrationOptions(untracked(this.currentClub), true, id),
  });
  /** The latest answers. Until they are loaded, or without a connection, those from the last time are used. */
  private readonly questions = computed(() => {
    const fresh = this.asking.hasValue() && this.asking.value();
    return fresh || (this.seesAnswers() ? this.registration.lastLoadedAnswers(this.contactId()) : undefined);
  });
  /** True while the answers are loaded for the first time. When they are loaded again, the old ones stay visible. */
  readonly awaitsAnswers = computed(
    () =>
      (this.currentClub().editedRegistrationOptions ?? 0) > 0 &&
      this.seesAnswers() &&
      !this.isDeleted() &&
      !this.answers() &&
      (!this.currentLabels() || this.asking.status() === 'loading'),
  );
  /**
   * True if the answers couldn't be loaded. The page then has to say so, instead of suggesting that there is no
   * allergy.
   */
  readonly lacksAnswers = computed(
    () =>
      !this.asking.isLoading() &&
      this.asking.hasValue() &&
      this.asking.value() === false &&
      !this.questions(),
  );
  /** The club's questions for this member, with their answers. Undefined while they are loaded. */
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

    // Clubs can rename their roles, so this checks `isPlayer` and not the name.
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
    // Reading this signal updates the list when missing relatives are loaded.
    if (!this.everybody()) return [];
    const ids = relativeIds(this.contact()?.[kind], this.currentClub().addressBookId);
    return ids.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
  }
}

/**
 * The member's teams. For people who wait to join, the team that they have asked for is added, so that its managers can
 * see them.
 */
function placesOf({ addressLabels, address }: Contact): AddressLabel[] {
  const contactLabelId = Number(address.waitingData?.groupToJoin) || 0;
  const [any] = addressLabels;
  return any && contactLabelId ? [...addressLabels, { ...any, contactLabelId }] : addressLabels;
}
