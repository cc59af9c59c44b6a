import { inject, Service } from '@angular/core';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { mustDiscardDrafts } from '@app/platform/data/unsaved-changes';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { OpenClub, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { ClubEntranceService } from './club-entrance.service';
import { ClubRegisterService } from './club-register.service';
import type { JoiningDraft } from './joining-steps';

const STORAGE_KEY = 'registration';
const SIGN_IN_TIMEOUT_MS = 10_000;
const isPreview = window.self !== window.top;

/** What somebody has typed on the open page, but not confirmed yet. */
interface PageDraft {
  steps?: JoiningDraft;
  person?: { kind: 'players' | 'guardians'; index: number; person: RegistrationPerson };
}

interface StoredRegistration extends PageDraft {
  club: string;
  /** The id of the person who was signed in. */
  userAccountId: number;
  regObj?: RegistrationObject;
  regGroup?: ClubRegisterService['regGroup'];
  agreed: boolean;
  acceptedPrivacy: boolean;
  earlier?: EarlierRegistration;
}

/** An unfinished registration from the last time that somebody opened the page. */
type EarlierRegistration = Pick<StoredRegistration, 'club' | 'userAccountId' | 'regGroup' | 'steps'>;

/**
 * Keeps the registration when the page is reloaded, because phones often close it while somebody looks for their code.
 * The proof of who they are isn't stored.
 */
@Service()
export class RegistrationDraftService {
  private readonly account = inject(UserAccountService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly clubRegister = inject(ClubRegisterService);

  /** What was typed on the last page, in case the person returns to it. */
  lastPageDraft: PageDraft = {};
  /** The registration from before the page was reloaded. It is restored when its club is loaded. */
  private registrationBeforeReload?: StoredRegistration;
  private earlierRegistration?: EarlierRegistration;
  /** Returns what is typed on the open page. */
  private readOpenPage?: () => PageDraft;

  constructor() {
    const storedRegistration = readStoredRegistration();
    const isNewVisit = isNewNavigation();
    if (!isNewVisit) {
      this.registrationBeforeReload = storedRegistration;
    }
    const isLeftUnfinished = isNewVisit && !!storedRegistration?.steps;
    this.earlierRegistration = isLeftUnfinished ? storedRegistration : storedRegistration?.earlier;
    addEventListener('pagehide', () => this.storeRegistration());
    document.addEventListener('visibilitychange', () => this.storeRegistration());
    // If the battery dies or the browser crashes, the page is closed without any event.
    document.addEventListener('focusout', () => this.storeRegistration());
  }

  /** Sets the function that returns what is typed on the open page. */
  setOpenPageReader(readOpenPage: () => PageDraft): void {
    this.readOpenPage = readOpenPage;
  }

  /** Keeps what is typed on the page that the person is leaving, in case they return to it. */
  keepOpenPage(): void {
    this.lastPageDraft = this.readOpenPage?.() ?? this.lastPageDraft;
    this.readOpenPage = undefined;
  }

  /** Forgets what was typed, because the registration is finished. */
  discardPageDraft(): void {
    this.lastPageDraft = {};
    this.readOpenPage = undefined;
  }

  /**
   * Returns the club for which somebody is registering, or undefined if no registration was started. After a reload,
   * this restores the registration, too.
   */
  async loadClub(code: string): Promise<OpenClub | undefined> {
    const loadedClub = this.entrance.findLoadedClub(code);
    const canBeRestored = this.registrationBeforeReload?.club === code;
    if (loadedClub || !canBeRestored) return loadedClub;

    const club = await this.entrance.loadClub(code);
    if (club) {
      await this.restoreAfterReload(code);
    }
    return club;
  }

  /** Restores the registration after a reload. People who come to the first page in another way start a new one. */
  async restoreAfterReload(clubCode: string): Promise<void> {
    const stored = this.registrationBeforeReload;
    this.registrationBeforeReload = undefined;
    this.lastPageDraft = {};
    if (stored?.club !== clubCode) return;

    if (stored.userAccountId) {
      const signedInId = await this.waitForSignedInUserId();
      if (signedInId !== stored.userAccountId) return;
    }
    this.lastPageDraft = { steps: stored.steps, person: stored.person };
    this.clubRegister.regGroup ??= stored.regGroup;
    this.clubRegister.acceptedPrivacy ||= stored.acceptedPrivacy;
    if (stored.agreed) {
      this.clubRegister.hasAcceptedTerms.set(true);
    }
    const hasNewRegistration = !!this.clubRegister.getRegObj();
    if (stored.regObj && !hasNewRegistration) {
      this.clubRegister.initRegObj(stored.regObj.registered);
      this.clubRegister.extendRegObject(stored.regObj);
    }
  }

  /**
   * Returns an unfinished registration if the person confirms that it is theirs. On a club's tablet, it may belong to
   * the previous family.
   */
  async offerEarlierRegistration(
    clubCode: string,
    askIfTheirs: () => Promise<boolean>,
  ): Promise<JoiningDraft | undefined> {
    const { earlierRegistration } = this;
    if (!earlierRegistration?.steps || earlierRegistration.club !== clubCode) return undefined;

    const { userAccountId, regGroup, steps } = earlierRegistration;
    const isSameUser = userAccountId === this.account.getCurrentUser().userAccountId;
    const hasEnteredPeople = !!steps.registrant.fullName || steps.players.length > 0;
    const isForExistingFamily = !!steps.adds;
    if (!isSameUser || !hasEnteredPeople || isForExistingFamily) return undefined;

    const isTheirs = await askIfTheirs();
    this.earlierRegistration = undefined;
    if (!isTheirs) return undefined;

    this.clubRegister.regGroup ??= regGroup;
    return steps;
  }

  /** If there is a stored login, waits until the person is signed in. Returns their id, or 0 if nobody is signed in. */
  private async waitForSignedInUserId(): Promise<number> {
    const storedLogin = await firstValueFrom(this.account.observeNativeStorage());
    if (storedLogin) {
      const signedInUser = this.account.currentUser.pipe(filter(({ userAccountId }) => !!userAccountId));
      await firstValueFrom(race(signedInUser, timer(SIGN_IN_TIMEOUT_MS)));
    }
    return this.account.getCurrentUser().userAccountId;
  }

  /** Stores the registration in this tab, so that it can be restored after a reload. */
  private storeRegistration(): void {
    if (mustDiscardDrafts()) {
      sessionStorage.removeItem(STORAGE_KEY);
      return;
    }

    const club = this.clubRegister.getClubData()?.voucher.club;
    // Nothing is stored if a reload failed without a connection, because that would overwrite the registration. A
    // preview in a frame isn't stored either.
    if (!club || this.registrationBeforeReload || isPreview) return;

    const pageDraft = this.readOpenPage?.() ?? this.lastPageDraft;
    const registration: StoredRegistration = {
      club,
      userAccountId: this.account.getCurrentUser().userAccountId,
      regObj: this.clubRegister.getRegObj(),
      regGroup: this.clubRegister.regGroup,
      agreed: this.clubRegister.hasAcceptedTerms(),
      acceptedPrivacy: this.clubRegister.acceptedPrivacy,
      earlier: this.earlierRegistration,
      ...pageDraft,
    };
    const withoutProof = (name: string, value: unknown) => (name === 'userHash' ? undefined : value);
    try {
      sessionStorage.setItem(STORAGE_KEY, JSON.stringify(registration, withoutProof));
    } catch {
      // The device is full, so the registration is only kept until the page is closed.
    }
  }
}

function readStoredRegistration(): StoredRegistration | undefined {
  if (isPreview) return undefined;

  const storedText = sessionStorage.getItem(STORAGE_KEY) ?? 'null';
  return (JSON.parse(storedText) as StoredRegistration | null) ?? undefined;
}
