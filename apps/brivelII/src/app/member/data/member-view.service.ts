import { computed, inject, resource, Service, signal, untracked } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import type { AdminSource } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import {
  ageGroupOf,
  ageOf,
  areFamily,
  fullName,
  isAdult,
  isAdultMember,
  isDeclined,
  isDeletedMember,
  isLive,
  isWaiting,
  relativeIds,
} from '@common/members';
import { MEDICAL_TAG } from '@common/registration-options';
import { filterQuestions, registeredSectionIds } from '@common/registration-questions';
import { canManageMembers } from '@common/rights';
import type { AddressLabel, Contact } from '@common/wire/contacts';
import type { RegistrationAgeGroup } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { of, switchMap } from 'rxjs';
import { seasonOptInStatus } from './member-page';

/**
 * A member, and what the signed-in person may see and do. Each member's page has its own instance, which all of its
 * parts use.
 */
@Service({ autoProvided: false })
export class MemberViewService {
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly registration = inject(ClubRegistrationOptionsService);
  private readonly contactUtils = inject(ContactUtilsService);

  // These signals are set by the page.
  readonly contactId = signal(0);
  /** The member as the opening page or the server has sent them. It is used until the address book has loaded them. */
  readonly fallbackContact = signal<Contact | undefined>(undefined);
  readonly adminView = signal(false);
  readonly adminSource = signal<AdminSource>('');

  readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  readonly currentClub = toSignal(this.account.clubService.currentClub, { initialValue: noClub });
  readonly contactLabels = toSignal(this.labels.allContactLabels);
  private readonly currentLabels = toSignal(this.labels.currentContactLabels);
  private readonly allContacts = toSignal(this.addressBook.viewAddressBook);

  private readonly storedContact = toSignal(
    toObservable(this.contactId).pipe(
      switchMap((id) => (id ? this.addressBook.getContact(id) : of(undefined))),
    ),
  );
  readonly contact = computed(() => this.storedContact() ?? this.fallbackContact());
  readonly fullName = computed(() => {
    const contact = this.contact();
    return contact ? fullName(contact) : '';
  });
  readonly guardians = computed(() => this.findRelatives('guardians'));
  readonly dependants = computed(() => this.findRelatives('dependants'));

  readonly myAccount = computed(() => this.contactId() === this.currentUser().userAccountId);
  /** True if the reader is the member or one of their guardians. */
  readonly isOwner = computed(() => {
    if (this.myAccount()) return true;

    const { dependants } = this.currentUser();
    const dependantIds = relativeIds(dependants, this.currentClub().addressBookId);
    return dependantIds.includes(this.contactId());
  });
  readonly isAdministrator = computed(() => this.rights().clubAdmin);
  /** True if the reader can manage all members of the club. Some administrators have other tasks. */
  readonly isVoucherAdministrator = computed(() => this.rights().canManageMembers);
  /** True if the reader can also see the answers that are hidden from team managers. */
  readonly canSeeAllDetails = computed(() => this.rights().canSeeAllDetails);
  readonly canEditAllDetails = computed(() => this.rights().canEditAllDetails);
  /** True if the reader can make others administrators. */
  readonly canAppointAdmins = computed(() => this.rights().canSetUpClub);
  /** True if the reader can manage payments. Some officers of the club can't. */
  readonly canManagePayments = computed(() => this.rights().canManagePayments);
  readonly isSupport = computed(() => this.currentClub().club === 'support');

  private readonly signedInMember = toSignal(inject(UserAccountService).member);
  private readonly memberAndReader = computed(() => ({
    member: this.contact(),
    reader: this.signedInMember(),
  }));
  /**
   * Whether the reader manages one of the member's teams, or sees all members' details as an administrator. Undefined until
   * this is known.
   */
  private readonly managesContact = this.watchManagement({ includesAdministrators: true });
  private readonly managesTeamOfContact = this.watchManagement({ includesAdministrators: false });
  /** True if the reader sees the member as a manager does. Parents who aren't on the team themselves don't count. */
  readonly isManager = computed(() => !!this.managesContact());
  /** True if the reader can also change the member's teams. Treasurers see everybody, but can't do this. */
  readonly canManageMember = computed(() => this.isVoucherAdministrator() || !!this.managesTeamOfContact());
  /**
   * True if the reader can read and change the club's notes. Nobody can read those about their own family, as long as
   * another administrator can.
   */
  readonly canReadNotes = computed(() => {
    const isOnlyDecider = () => this.isVoucherAdministrator() && !this.hasOtherAdministrator();
    return this.canManageMember() && (!this.isInFamily(this.contact()) || isOnlyDecider());
  });
  private readonly hasOtherAdministrator = computed(() =>
    this.allContacts()?.some(
      (member) =>
        canManageMembers(member) &&
        !isDeletedMember(member) &&
        !member.address.contactAccount &&
        !this.isInFamily(member),
    ),
  );
  /**
   * True once the reader's rights for this member are known. Before that, nothing is hidden because of missing rights.
   */
  readonly areRightsLoaded = computed(() => this.managesContact() !== undefined);

  readonly age = computed(() => ageOf(this.contact()?.dob));
  readonly isMinor = computed(() => ageGroupOf(this.contact() ?? {}) === 'under18');
  private readonly isAdult = computed(() => {
    const contact = this.contact();
    return !!contact && isAdultMember(contact);
  });
  /**
   * Whether the reader sees the email address and phone number. Managers don't see those of children, and write to the
   * guardians instead.
   */
  readonly canSeeContactDetails = computed(() => this.isOwner() || (this.isManager() && this.isAdult()));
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
  readonly hasNeverOpenedClub = computed(() => !!this.contact()?.address.contactAccount);
  readonly isVerifiedInAnotherClub = computed(
    () => this.hasNeverOpenedClub() && (this.contact()?.verifiedClubCount ?? 0) > 0,
  );

  /** True if the page is shown as managers see it. */
  readonly isManagerView = computed(() => {
    const isOpenedByManager = !['', 'eventDetail'].includes(this.adminSource());
    return this.adminView() || isOpenedByManager || this.isSupport() || this.isManager();
  });
  /** True if the page is open beside a table in the members centre or the payments centre. */
  readonly inAdminCentre = computed(() => {
    const isOpenedInCentre = ['membersCenter', 'paymentsCenter'].includes(this.adminSource());
    return this.adminView() && isOpenedInCentre;
  });
  readonly isSelectingTeam = computed(() => this.adminSource() === 'selectionManager');

  readonly areTeamsLoaded = computed(() => !!this.currentLabels());
  readonly usersContactLabels = computed(() =>
    this.contactUtils
      .getUserContactLabels(this.contact() ?? {}, this.currentLabels() ?? [])
      .filter(({ contactLabel }) => isLive(contactLabel)),
  );
  /** The member's teams as HTML. */
  readonly teams = computed(() => {
    const contact = this.contact();
    if (!contact) return '';

    const { addressBookId } = this.currentClub();
    return this.contactUtils.calcTeams(contact, this.currentLabels() ?? [], addressBookId);
  });
  /** The season for which the club asks its members whether they will take part, or 0. */
  readonly seasonId = computed(() => Math.max(0, this.currentClub().requireOptInSeasonId ?? 0));
  readonly seasonOptInStatus = computed(() => seasonOptInStatus(this.contact()?.address, this.seasonId()));

  /** True if the reader may see the member's answers to the club's questions. The server checks the same. */
  readonly canSeeAnswers = computed(() => this.isOwner() || this.isManager() || this.canSeeAllDetails());
  /** The answers are loaded each time the page opens, and never stored on the device. They can contain medical data. */
  private readonly answersRequest = resource({
    params: shallowEqualComputed(() => this.answersRequestParams()),
    loader: ({ params: { userAccountId } }) => {
      const club = untracked(this.currentClub);
      return this.registration.reloadClubRegistrationOptions(club, userAccountId);
    },
  });
  /** The latest answers. Until they are loaded, or without a connection, those from the last time are used. */
  private readonly questionsWithAnswers = computed(() => {
    const loadedAnswers = this.answersRequest.hasValue() && this.answersRequest.value();
    if (loadedAnswers) return loadedAnswers;
    return this.canSeeAnswers() ? this.registration.lastLoadedAnswers(this.contactId()) : undefined;
  });
  /** True while the answers are loaded for the first time. When they are loaded again, the old ones stay visible. */
  readonly isLoadingAnswers = computed(() => {
    const clubHasQuestions = (this.currentClub().editedRegistrationOptions ?? 0) > 0;
    const canHaveAnswers = clubHasQuestions && this.canSeeAnswers() && !this.isDeleted();
    if (!canHaveAnswers || this.answers()) return false;
    return !this.currentLabels() || this.answersRequest.status() === 'loading';
  });
  /**
   * True if the answers couldn't be loaded. The page then has to say so, instead of suggesting that there is no
   * allergy.
   */
  readonly failedToLoadAnswers = computed(() => {
    if (this.answersRequest.isLoading() || !this.answersRequest.hasValue()) return false;

    const hasFailed = this.answersRequest.value() === false;
    return hasFailed && !this.questionsWithAnswers();
  });
  /** The club's questions for this member, with their answers. Undefined while they are loaded. */
  readonly answers = computed(() => {
    const contact = this.contact();
    const questions = this.questionsWithAnswers();
    if (!contact || !questions || this.isDeleted()) return undefined;

    const club = this.currentClub();
    const sections = registeredSectionIds(contact, questions, this.currentLabels() ?? []);
    const memberQuestions = ageGroupsOf(contact, club).flatMap((ageGroup) =>
      filterQuestions(questions, { ageGroup, live: true, sections, club, noStatements: true }),
    );
    // The same question can be for several groups.
    const questionsById = new Map(
      memberQuestions.map((question) => [question.registrationOptionId, question]),
    );
    return [...questionsById.values()];
  });
  readonly contactWithAnswers = computed(() => {
    const contact = this.contact();
    if (!contact) return undefined;

    const answers = this.answers() ?? [];
    const registrationOptions = { checked: Date.now(), liveQuestions: answers.length, answers };
    return { ...contact, registrationOptions };
  });
  /** True if the club has medical questions for this member. */
  readonly hasEmergency = computed(() => !!this.answers()?.some(({ tag }) => tag === MEDICAL_TAG));

  refreshAnswers(): void {
    this.answersRequest.reload();
  }

  /** Whose answers to load. Undefined if the reader can't see any, or if other data is still missing. */
  private answersRequestParams() {
    const hasLabels = !!this.currentLabels()?.length;
    const canLoad = this.contact() && !this.isDeleted() && this.canSeeAnswers() && hasLabels;
    if (!canLoad) return undefined;

    // The answers are loaded again when the club has edited its questions.
    const { club, editedRegistrationOptions } = this.currentClub();
    return { userAccountId: this.contactId(), club, editedRegistrationOptions };
  }

  private watchManagement({ includesAdministrators }: { includesAdministrators: boolean }) {
    const isManager = toObservable(this.memberAndReader).pipe(
      switchMap(({ member, reader }) => {
        if (!member || !reader) return of(undefined);

        const memberTeams = addressLabelsWithRequestedTeam(member);
        const administrator = includesAdministrators ? reader : undefined;
        return this.labels.isManagerOfTeams(reader.addressLabels, administrator, memberTeams);
      }),
    );
    return toSignal(isManager);
  }

  private isInFamily(member: Contact | undefined): boolean {
    return !!member && areFamily(this.currentUser(), member, this.currentClub().addressBookId);
  }

  private findRelatives(kind: 'guardians' | 'dependants'): Contact[] {
    // Reading this signal updates the list when missing relatives are loaded.
    if (!this.allContacts()) return [];
    const ids = relativeIds(this.contact()?.[kind], this.currentClub().addressBookId);
    return ids.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
  }
}

/**
 * The member's teams. For people who wait to join, the team that they have asked for is added, so that its managers can
 * see them.
 */
function addressLabelsWithRequestedTeam({ addressLabels, address }: Contact): AddressLabel[] {
  const requestedTeamId = Number(address.waitingData?.groupToJoin) || 0;
  const [firstTeam] = addressLabels;
  if (!firstTeam || !requestedTeamId) return addressLabels;

  const requestedTeam = { ...firstTeam, contactLabelId: requestedTeamId };
  return [...addressLabels, requestedTeam];
}

/** The groups whose questions the member answers. A parent who also plays answers those for adults, too. */
function ageGroupsOf({ dob, addressLabels }: Contact, club: ClubRecord): RegistrationAgeGroup[] {
  const age = ageOf(dob, club.registrationSettings?.juniorCutOffDate);
  if (!isAdult(age)) return ['JUNIORS'];

  const roles = addressLabels.filter(isLive).map(({ clubRole }) => clubRole);
  const isGuardian = roles.some(({ name }) => name === 'Guardian');
  if (!isGuardian) return ['ADULTS'];

  // Clubs can rename their roles, so this checks `isPlayer` and not the name.
  const isPlayer = roles.some((role) => role.isPlayer);
  return isPlayer ? ['GUARDIANS', 'ADULTS'] : ['GUARDIANS'];
}
