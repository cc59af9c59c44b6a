import { inject, Service, signal } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import type {
  ClubRegisterData,
  RegistrationLabel,
  RegistrationObject,
  RegistrationPerson,
} from '@common/wire/registration';

/** Keeps the data of a registration while the person moves from page to page. */
@Service()
export class ClubRegisterService {
  private readonly account = inject(UserAccountService);

  private regObj?: RegistrationObject;
  private clubData?: ClubRegisterData;

  /** Whether people in the waiting room can change to their other clubs. */
  showChangeClub = true;
  /** True if the club already knew somebody in the saved registration. */
  beenInvited = false;
  /** The ids of the players in the last registration. They are asked the club's questions first. */
  newMemberIds: readonly number[] = [];
  /** True if the managers of the chosen team still have to accept the new member. */
  isPlaceRequested = false;
  /** True if the club has no privacy notices. The back button then skips the page with these notices, too. */
  skipsPrivacyPage = false;
  /** Whether the person has accepted Brivel's terms. */
  readonly hasAcceptedTerms = signal(false);
  /** Whether the person has accepted the club's privacy notices. */
  acceptedPrivacy = false;
  /** Opens the next page when a new member has paid, or has postponed it. */
  continueAfterPayment?: () => Promise<void>;
  /** The team or group whose link the person has followed, with its club. */
  regGroup?: RegistrationLabel & { club: string };

  initRegObj(registered: RegistrationObject['registered']): void {
    const uuid = crypto.randomUUID();
    this.regObj = { uuid, registered, players: [], guardians: [], playerGuardianIndex: 0 };
  }

  /**
   * Begins the registration of a child on the pages that ask for one person each. If the person comes back after
   * entering somebody there, the registration continues.
   */
  beginOnStepPages(): void {
    if (this.hasEnteredFamily()) return;

    this.initRegObj('other');
    this.extendRegObject({ usesStepPages: true });
  }

  /** Whether somebody is entered on the pages that ask for one person each. A new registration would delete them. */
  hasEnteredFamily(): boolean {
    const { usesStepPages, players = [], guardians = [] } = this.regObj ?? {};
    return !!usesStepPages && [...players, ...guardians].some(({ fullName }) => fullName.trim());
  }

  /** Returns the same object until the next registration begins. */
  getRegObj(): RegistrationObject | undefined {
    return this.regObj;
  }

  extendRegObject(fields: Partial<RegistrationObject>): void {
    if (this.regObj) {
      Object.assign(this.regObj, fields);
    }
  }

  /** Removes a person. For a player, this also removes each guardian's relationship to them. */
  removePerson(kind: 'players' | 'guardians', index: number): void {
    const withoutIndex = <Entry>(list: readonly Entry[] = []) =>
      list.filter((_, otherIndex) => otherIndex !== index);
    const { players = [], guardians = [] } = this.regObj ?? {};
    if (kind === 'guardians') {
      this.extendRegObject({ guardians: withoutIndex(guardians) });
      return;
    }

    this.extendRegObject({
      players: withoutIndex(players),
      guardians: guardians.map((guardian) => ({
        ...guardian,
        relationships: withoutIndex(guardian.relationships),
      })),
    });
  }

  /** Ends a saved registration. If somebody returns to its pages, they begin a new one. */
  finishRegistration(): void {
    this.regObj = undefined;
    this.regGroup = undefined;
  }

  /** Forgets the consent, because the next person on this device has to accept the terms and notices themselves. */
  resetConsent(): void {
    this.hasAcceptedTerms.set(false);
    this.acceptedPrivacy = false;
  }

  setPlayerGuardianIndex(index: number): void {
    this.extendRegObject({ playerGuardianIndex: index });
  }

  newPerson(): RegistrationPerson {
    return {
      fullName: '',
      firstName: '',
      lastName: '',
      mobileObj: {},
      mobileNumber: '',
      email: '',
      gender: '',
      dateOfBirth: '',
      address: {
        addressBookId: this.clubData?.voucher.addressBookId ?? 0,
        address1: '',
        address2: '',
        city: '',
        postCode: '',
        state: '',
        occupation: '',
      },
      countryName: '',
      countryId: 0,
      registrationLabelIds: [],
    };
  }

  getClubData(): ClubRegisterData | undefined {
    return this.clubData;
  }

  setClubData(data: ClubRegisterData): void {
    const newClub = data.voucher.club;
    if (this.clubData && this.clubData.voucher.club !== newClub) {
      this.acceptedPrivacy = false;
      // The entered people have chosen groups of the other club.
      this.regObj = undefined;
    }
    if (this.regGroup?.club !== newClub) {
      this.regGroup = undefined;
    }
    this.clubData = { ...data, registrationLabels: groupsForNewMembers(data.registrationLabels) };
    this.skipsPrivacyPage = false;
  }

  /** The groups that accept new members, and the one whose link the person has followed. */
  getSelectableGroups(): RegistrationLabel[] {
    const { regGroup } = this;
    const openGroups = this.clubData?.registrationLabels ?? [];
    if (!regGroup) return openGroups;

    const isIncluded = openGroups.some(({ contactLabelId }) => contactLabelId === regGroup.contactLabelId);
    return isIncluded ? openGroups : [regGroup, ...openGroups];
  }

  /**
   * Marks the person as newly registered, so that they only see the pages for joining. With `from` they can open all
   * pages, and return to where they came from.
   */
  setJustReg(userHash: string, uaId: number, lastClub: string, from?: 'addRelative' | 'loginAndPay'): void {
    this.account.justRegistered = { userHash, uaId, lastClub, from };
  }

  /**
   * The page to open if there is no registration to continue. People who have already registered are signed in, so they
   * go to the club.
   */
  pageWithoutRegistration(clubCode: string): string[] {
    const isSignedIn = !!this.account.getCurrentUser().userAccountId;
    return isSignedIn ? ['/'] : ['/club/register', clubCode];
  }

  getJustReg() {
    return this.account.justRegistered;
  }

  /** Lets the person open all pages again, because the registration is complete. */
  clearJustReg(): void {
    this.account.justRegistered = undefined;
  }

  /** Converts a number to another base. The code of a team is its id in base 29. */
  convertBase(digits: string, fromBase: number, toBase: number): string {
    return parseInt(digits, fromBase).toString(toBase);
  }

  /** Whether this is a page for registration. Services then load only the data that it needs. */
  isRegForm(): boolean {
    return /^\/(reg|club\/register|registrationForm)(\/|$)/.test(location.pathname);
  }
}

/** The groups that new members can choose. If one is from last season, its copy for this season is used. */
export function groupsForNewMembers(labels: readonly RegistrationLabel[] = []): RegistrationLabel[] {
  const groupsById = new Map<number, RegistrationLabel>();
  for (const label of labels) {
    const { archiveSeasonId = 0, newSeasonId } = label;
    const hasNewCopy = archiveSeasonId > 0 && !!newSeasonId;
    const contactLabelId = hasNewCopy ? newSeasonId : label.contactLabelId;
    if (!hasNewCopy || !groupsById.has(contactLabelId)) {
      groupsById.set(contactLabelId, { ...label, contactLabelId });
    }
  }
  return withUniqueNames([...groupsById.values()]);
}

/** Groups in different sections can have the same name, such as "Under 12". Then the section is added to the name. */
function withUniqueNames(groups: RegistrationLabel[]): RegistrationLabel[] {
  return groups.map((group) => {
    const namesakes = groups.filter(({ name }) => name === group.name);
    const needsSection = !!group.section && namesakes.length > 1;
    return needsSection ? { ...group, name: `${group.name} (${group.section})` } : group;
  });
}
