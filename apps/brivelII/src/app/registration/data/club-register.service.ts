import { inject, Injectable, signal } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import type {
  ClubRegisterData,
  RegistrationLabel,
  RegistrationObject,
  RegistrationPerson,
} from '@common/wire/registration';

/** Carries a registration from page to page. */
@Injectable({ providedIn: 'root' })
export class ClubRegisterService {
  private readonly account = inject(UserAccountService);

  private regObj?: RegistrationObject;
  private clubData?: ClubRegisterData;

  /** Who waits to be accepted may look into their other clubs meanwhile. */
  showChangeClub = true;
  /** Somebody of the saved registration was known to the club before. */
  beenInvited = false;
  /** Whom the last registration brought: the club's questions to them come first. */
  newcomerIds: readonly number[] = [];
  /** Whoever runs the team that a member chose decides whether they join it. */
  hasAsked = false;
  /** The club says nothing about people's data, so the way back goes past that step, too. */
  skipsPrivacy = false;
  /** The person agrees to the product's terms, also when they come back to them. */
  readonly agreed = signal(false);
  /** The person has read what the club says about their data. */
  acceptedPrivacy = false;
  /** Where who has registered goes on once they have paid, or put it off. */
  afterPaying?: () => Promise<void>;
  /** The team or group whose link was followed, and its club. */
  regGroup?: RegistrationLabel & { club: string };

  initRegObj(registered: RegistrationObject['registered']): void {
    const uuid = crypto.randomUUID();
    this.regObj = { uuid, registered, players: [], guardians: [], playerGuardianIndex: 0 };
  }

  /** Always the same record until the next registration begins. */
  getRegObj(): RegistrationObject | undefined {
    return this.regObj;
  }

  extendRegObject(fields: Partial<RegistrationObject>): void {
    if (this.regObj) {
      Object.assign(this.regObj, fields);
    }
  }

  /** With a player goes what each guardian is to them: that stands at the same place. */
  removePerson(kind: 'players' | 'guardians', place: number): void {
    const without = <One>(list: readonly One[] = []) => list.filter((_, at) => at !== place);
    const { players = [], guardians = [] } = this.regObj ?? {};
    if (kind === 'guardians') return this.extendRegObject({ guardians: without(guardians) });
    this.extendRegObject({
      players: without(players),
      guardians: guardians.map((one) => ({ ...one, relationships: without(one.relationships) })),
    });
  }

  /** It is saved: who goes back to its pages begins another. */
  endRegObj(): void {
    this.regObj = undefined;
    this.regGroup = undefined;
  }

  /** Who comes next at the same device reads and agrees for themselves. */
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

  /** The groups that are open to newcomers, and the one whose link was followed. */
  offered(): RegistrationLabel[] {
    const { regGroup } = this;
    const open = this.clubData?.registrationLabels ?? [];
    const isOpen = open.some(({ contactLabelId }) => contactLabelId === regGroup?.contactLabelId);
    return regGroup && !isOpen ? [regGroup, ...open] : open;
  }

  /** With `from` the person goes back to where they came from, and may open every page meanwhile. */
  setJustReg(userHash: string, uaId: number, lastClub: string, from?: 'addRelative' | 'loginAndPay'): void {
    this.account.justRegistered = { userHash, uaId, lastClub, from };
  }

  /** Where a step leads without anything to go on with. Whoever went back after registering is signed in by now. */
  startPage(clubCode: string): string[] {
    return this.account.getCurrentUser().userAccountId ? ['/'] : ['/club/register', clubCode];
  }

  getJustReg() {
    return this.account.justRegistered;
  }

  /** The registration is complete. */
  clearJustReg(): void {
    this.account.justRegistered = undefined;
  }

  /** The same number in another base: teams are joined by a code, which is their id in base 29. */
  convertBase(digits: string, from: number, to: number): string {
    return parseInt(digits, from).toString(to);
  }

  /** A page on which somebody registers is open: services then load no more than it needs. */
  isRegForm(): boolean {
    return /^\/(reg|club\/register|registrationForm)(\/|$)/.test(location.pathname);
  }
}

/** A group of last season that still takes people leads into its copy. */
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
  // Two sections may each have their "Under 12".
  const isTwice = ({ name }: RegistrationLabel) => found.filter((other) => other.name === name).length > 1;
  return found.map((label) =>
    label.section && isTwice(label) ? { ...label, name: `${label.name} (${label.section})` } : label,
  );
}
