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

/** What somebody typed into a page, and the registration doesn't hold yet. */
interface Typed {
  steps?: JoiningDraft;
  person?: { kind: 'players' | 'guardians'; index: number; person: RegistrationPerson };
}

interface Kept extends Typed {
  club: string;
  /** Who was signed in. */
  userAccountId: number;
  regObj?: RegistrationObject;
  regGroup?: ClubRegisterService['regGroup'];
  agreed: boolean;
  acceptedPrivacy: boolean;
  earlier?: Earlier;
}

/** A registration that was left half-way before the page was opened anew. */
type Earlier = Pick<Kept, 'club' | 'userAccountId' | 'regGroup' | 'steps'>;

/**
 * Phones often drop the page while somebody looks for their code. What a family has typed outlives that, and a reload,
 * without what proves who they are.
 */
@Injectable({ providedIn: 'root' })
export class KeptRegistrationService {
  private readonly account = inject(UserAccountService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly register = inject(ClubRegisterService);

  /** By the page that was in front, for who comes back to it. */
  typed: Typed = {};
  /** Of before the page was loaded again, until its club is there. */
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

  /** The page in front tells what it holds. */
  follow(look: () => Typed): void {
    this.look = look;
  }

  leave(): void {
    this.typed = this.look?.() ?? this.typed;
    this.look = undefined;
  }

  /** Nothing is left to go on with. */
  end(): void {
    this.typed = {};
    this.look = undefined;
  }

  /** The club whose registration is open, also after a reload. Without one it is begun on the first page. */
  async club(code: string): Promise<OpenClub | undefined> {
    const held = this.entrance.held(code);
    if (held || this.left?.club !== code) return held;
    const club = await this.entrance.loadClub(code);
    if (club) {
      await this.takeUp(code);
    }
    return club;
  }

  /** Goes on where the page was when it was loaded again. Who comes to the first page another way begins. */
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

  /** Of a club's own tablet the next family may hold it, so it is shown to who says that it is theirs. */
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
    // A page that was loaded again without a network knows nothing newer, and one in a frame only tries it out.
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
      // On a full device it lasts as long as the page.
    }
  }
}

function read(): Kept | undefined {
  if (isFramed) return undefined;
  return (JSON.parse(sessionStorage.getItem(key) ?? 'null') as Kept | null) ?? undefined;
}
