import { inject, Injectable, signal } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import type {
  ClubRegisterData,
  RegistrationLabel,
  RegistrationObject,
  RegistrationPerson,
} from '@common/wire/registration';

/** Keeps the data of a registration while the person moves from page to page. */
@Injectable({ providedIn: 'root' })
export class ClubRegisterService {
  private readonly account = inject(UserAccountService);

  private regObj?: RegistrationObject;
  private clubData?: ClubRegisterData;

  /** Whether people in the waiting room can change to their other clubs. */
  showChangeClub = true;
  /** True if the club already knew somebody in the saved registration. */
  beenInvited = false;
  /** The ids of the people in the last registration. They are asked the club's questions first. */
  newcomerIds: readonly number[] = [];
  /** True if the managers of the chosen team have to accept the member first. */
  hasAsked = false;
  /** True if the club has no privacy notices. The back button then skips that page, too. */
  skipsPrivacy = false;
  /** Whether the person has accepted Brivel's terms. It is kept when they return to that page. */
  readonly agreed = signal(false);
  /** Whether the person has accepted the club's privacy notices. */
  acceptedPrivacy = false;
  /** Opens the next page when a new member has paid, or has postponed it. */
  afterPaying?: () => Promise<void>;
  /** The team or group whose link the person has followed, with its club. */
  regGroup?: RegistrationLabel & { club: string };

  initRegObj(registered: RegistrationObject['registered']): void {
    const uuid = crypto.randomUUID();
    this.regObj = { uuid, registered, players: [], guardians: [], playerGuardianIndex: 0 };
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

  /**
   * Removes a person. For a player, this also removes each guardian's relationship to them, which has the same index.
   */
  removePerson(kind: 'players' | 'guardians', place: number): void {
    const without = <One>(list: readonly One[] = []) => list.filter((_, at) => at !== place);
    const { players = [], guardians = [] } = this.regObj ?? {};
    if (kind === 'guardians') return this.extendRegObject({ guardians: without(guardians) });
    this.extendRegObject({
      players: without(players),
      guardians: guardians.map((one) => ({ ...one, relationships: without(one.relationships) })),
    });
  }

  /** Ends a saved registration. If somebody returns to its pages, they begin a new one. */
  endRegObj(): void {
    this.regObj = undefined;
    this.regGroup = undefined;
  }

  /** The next person on this device has to accept the terms and notices themselves. */
  endConsent(): void {
    this.agreed.set(false);
    this.acceptedPrivacy = false;
  }

  setPlayerGuardianIndex(index: number): void {
    this.extendRegObject({ playerGuardianIndex: index });
  }

  newPerson(): RegistrationPerson {
    const address = { address1: '', address2: '', city: '', postCode: '', state: '', occupation: '' };
    return {
      fullName: '',
      firstName: '',
      lastName: '',
      mobileObj: {},
      mobileNumber: '',
      email: '',
      gender: '',
      dateOfBirth: '',
      address: { addressBookId: this.clubData?.voucher.addressBookId ?? 0, ...address },
      countryName: '',
      countryId: 0,
      registrationLabelIds: [],
    };
  }

  getClubData(): ClubRegisterData | undefined {
    return this.clubData;
  }

  setClubData(data: ClubRegisterData): void {
    if (this.clubData && this.clubData.voucher.club !== data.voucher.club) {
      this.acceptedPrivacy = false;
    }
    this.clubData = { ...data, registrationLabels: currentGroups(data.registrationLabels) };
    this.skipsPrivacy = false;
    if (this.regGroup?.club !== data.voucher.club) {
      this.regGroup = undefined;
    }
  }

  /** The groups that accept new members, and the one whose link the person has followed. */
  offered(): RegistrationLabel[] {
    const { regGroup } = this;
    const open = this.clubData?.registrationLabels ?? [];
    const isOpen = open.some(({ contactLabelId }) => contactLabelId === regGroup?.contactLabelId);
    return regGroup && !isOpen ? [regGroup, ...open] : open;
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
  startPage(clubCode: string): string[] {
    return this.account.getCurrentUser().userAccountId ? ['/'] : ['/club/register', clubCode];
  }

  getJustReg() {
    return this.account.justRegistered;
  }

  /** Called when the registration is complete. */
  clearJustReg(): void {
    this.account.justRegistered = undefined;
  }

  /** Converts a number to another base. The code of a team is its id in base 29. */
  convertBase(digits: string, from: number, to: number): string {
    return parseInt(digits, from).toString(to);
  }

  /** Whether this is a page for registration. Services then load only the data that it needs. */
  isRegForm(): boolean {
    return /^\/(reg|club\/register|registrationForm)(\/|$)/.test(location.pathname);
  }
}

/** The groups that new members can choose. If one is from last season, its copy for this season is used. */
export function currentGroups(labels: readonly RegistrationLabel[] = []): RegistrationLabel[] {
  const groups = new Map<number, RegistrationLabel>();
  for (const label of labels) {
    const { archiveSeasonId = 0, newSeasonId } = label;
    const isOver = archiveSeasonId > 0 && !!newSeasonId;
    const contactLabelId = isOver ? newSeasonId : label.contactLabelId;
    if (!isOver || !groups.has(contactLabelId)) {
      groups.set(contactLabelId, { ...label, contactLabelId });
    }
  }
  const found = [...groups.values()];
  // Groups in different sections can have the same name, such as "Under 12". Then the section is added.
  const isTwice = ({ name }: RegistrationLabel) => found.filter((other) => other.name === name).length > 1;
  return found.map((label) =>
    label.section && isTwice(label) ? { ...label, name: `${label.name} (${label.section})` } : label,
  );
}
