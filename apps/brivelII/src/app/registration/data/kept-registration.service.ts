import { inject, Injectable } from '@angular/core';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { mustDiscardDrafts } from '@app/platform/data/unsaved-changes';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { OpenClub, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { ClubEntranceService } from './club-entrance.service';
import { ClubRegisterService } from './club-register.service';
import type { JoiningDraft } from './joining-steps';

const key = 'registration';
const PATIENCE = 10_000;
const isFramed = window.self !== window.top;

/** What somebody has typed on the open page, but not confirmed yet. */
interface Typed {
  steps?: JoiningDraft;
  person?: { kind: 'players' | 'guardians'; index: number; person: RegistrationPerson };
}

interface Kept extends Typed {
  club: string;
  /** The id of the person who was signed in. */
  userAccountId: number;
  regObj?: RegistrationObject;
  regGroup?: ClubRegisterService['regGroup'];
  agreed: boolean;
  acceptedPrivacy: boolean;
  earlier?: Earlier;
}

/** An unfinished registration from the last time that somebody opened the page. */
type Earlier = Pick<Kept, 'club' | 'userAccountId' | 'regGroup' | 'steps'>;

/**
 * Keeps the registration when the page is reloaded, because phones often close it while somebody looks for their code.
 * The proof of who they are isn't stored.
 */
@Injectable({ providedIn: 'root' })
export class KeptRegistrationService {
  private readonly account = inject(UserAccountService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly register = inject(ClubRegisterService);

  /** What was typed on the last page, in case the person returns to it. */
  typed: Typed = {};
  /** The registration from before the page was reloaded. It is restored when its club is loaded. */
  private left?: Kept;
  private earlier?: Earlier;
  private look?: () => Typed;

  constructor() {
    const kept = read();
    if (kept?.steps && isNewNavigation()) {
      this.earlier = kept;
    } else {
      this.earlier = kept?.earlier;
    }
    if (!isNewNavigation()) {
      this.left = kept;
    }
    addEventListener('pagehide', () => this.keep());
    document.addEventListener('visibilitychange', () => this.keep());
  }

  /** Sets the function that returns what is typed on the open page. */
  follow(look: () => Typed): void {
    this.look = look;
  }

  leave(): void {
    this.typed = this.look?.() ?? this.typed;
    this.look = undefined;
  }

  /** Forgets what was typed, because the registration is finished. */
  end(): void {
    this.typed = {};
    this.look = undefined;
  }

  /**
   * The club for which somebody is registering. After a reload, this restores the registration, too. Undefined if none
   * was started.
   */
  async club(code: string): Promise<OpenClub | undefined> {
    const held = this.entrance.held(code);
    if (held || this.left?.club !== code) return held;
    const club = await this.entrance.loadClub(code);
    if (club) {
      await this.takeUp(code);
    }
    return club;
  }

  /** Restores the registration after a reload. People who come to the first page in another way start a new one. */
  async takeUp(code: string): Promise<void> {
    const { left } = this;
    this.left = undefined;
    this.typed = {};
    if (left?.club !== code) return;

    const { userAccountId, regObj, regGroup, agreed, acceptedPrivacy, steps, person } = left;
    if (userAccountId && (await this.signedIn()) !== userAccountId) return;

    this.typed = { steps, person };
    this.register.regGroup ??= regGroup;
    if (agreed) {
      this.register.agreed.set(true);
    }
    this.register.acceptedPrivacy ||= acceptedPrivacy;
    if (!regObj || this.register.getRegObj()) return;

    this.register.initRegObj(regObj.registered);
    this.register.extendRegObject(regObj);
  }

  /**
   * Returns an unfinished registration if the person confirms that it is theirs. On a club's tablet, it may belong to
   * the previous family.
   */
  async takeEarlier(code: string, ask: () => Promise<boolean>): Promise<JoiningDraft | undefined> {
    const { earlier } = this;
    const { registrant, players = [], adds } = earlier?.steps ?? {};
    const isSame = earlier?.userAccountId === this.account.getCurrentUser().userAccountId;
    if (earlier?.club !== code || !isSame || adds || !(registrant?.fullName || players.length))
      return undefined;

    const isTheirs = await ask();
    this.earlier = undefined;
    if (!isTheirs) return undefined;

    this.register.regGroup ??= earlier.regGroup;
    return earlier.steps;
  }

  private async signedIn(): Promise<number> {
    const stored = await firstValueFrom(this.account.observeNativeStorage());
    const there = this.account.currentUser.pipe(filter(({ userAccountId }) => !!userAccountId));
    if (stored) {
      await firstValueFrom(race(there, timer(PATIENCE)));
    }
    return this.account.getCurrentUser().userAccountId;
  }

  private keep(): void {
    if (mustDiscardDrafts()) return sessionStorage.removeItem(key);

    const club = this.register.getClubData()?.voucher.club;
    // Nothing is stored if a reload failed without a connection, because that would overwrite the registration. A
    // preview in a frame isn't stored either.
    if (!club || this.left || isFramed) return;

    const regObj = this.register.getRegObj();
    const { regGroup, acceptedPrivacy } = this.register;
    const agreed = this.register.agreed();
    const { userAccountId } = this.account.getCurrentUser();
    const typed = this.look?.() ?? this.typed;
    const { earlier } = this;
    const held = { club, userAccountId, regObj, regGroup, agreed, acceptedPrivacy };
    const kept: Kept = { ...held, earlier, ...typed };
    const withoutProof = (name: string, value: unknown) => (name === 'userHash' ? undefined : value);
    try {
      sessionStorage.setItem(key, JSON.stringify(kept, withoutProof));
    } catch {
      // The device is full, so the registration is only kept until the page is closed.
    }
  }
}

function read(): Kept | undefined {
  if (isFramed) return undefined;
  return (JSON.parse(sessionStorage.getItem(key) ?? 'null') as Kept | null) ?? undefined;
}
