import { computed, inject, Injectable, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstKnown } from '@common/first-known';
import { isCurrent, isLive, managerLabelIds } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { combineLatest, map } from 'rxjs';

export const feeKinds = [
  'individuals',
  'memberships',
  'matchFee',
  'training',
  'social',
  'fine',
  'donation',
  'fixed',
  'passes',
] as const;
export type FeeKind = (typeof feeKinds)[number];

/** These are listed for the whole club as well. */
const clubWide: readonly FeeKind[] = ['individuals', 'memberships', 'fine', 'donation', 'fixed', 'passes'];
export const WHOLE_CLUB = -1;

/** What the pages of a team's money share: whose teams they are, and which one is looked at. */
@Injectable({ providedIn: 'root' })
export class TeamPaymentsService {
  private readonly cls = inject(ContactLabelService);
  private readonly nav = inject(NavController);
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService).rights;

  /** The team that was looked at last. */
  private readonly lastTeam = signal(0);

  /** Who looks after the money of the whole club. */
  readonly isTreasurer = computed(() => this.rights().keepsMoney);
  /** The teams whose money the person may look at. */
  readonly teamsIManage = toSignal(
    combineLatest([
      this.cls.allContactLabels,
      this.account.currentUser,
      inject(ClubService).currentClub,
    ]).pipe(
      map(([labels, { addressLabels }]) => {
        const teams = (labels ?? []).filter(
          (label) => isLive(label) && isCurrent(label) && label.displayTeam,
        );
        if (this.isTreasurer()) return teams;
        const managed = managerLabelIds(addressLabels);
        return teams.filter((team) => this.isBelow(team, managed, labels ?? []));
      }),
    ),
    { initialValue: [] as ContactLabel[] },
  );
  readonly hasMultipleTeams = computed(() => this.teamsIManage().length > 1);

  isClubWide(kind: FeeKind): boolean {
    return this.isTreasurer() && clubWide.includes(kind);
  }

  /** Opens a kind of payments, of the team that was looked at last. */
  async loadFees(kind: FeeKind): Promise<void> {
    // Until they are there, nobody has a team.
    await firstKnown(this.cls.allContactLabels);
    await this.nav.navigateForward(`/app/teamPayments/${kind}/${this.startWith(kind)}`);
  }

  changeTeam(contactLabelId: number): void {
    this.lastTeam.set(contactLabelId);
  }

  private startWith(kind: FeeKind): number {
    const teams = this.teamsIManage();
    const last = this.lastTeam();
    if (last === WHOLE_CLUB ? this.isClubWide(kind) : teams.some((team) => team.contactLabelId === last))
      return last;
    return this.isClubWide(kind) ? WHOLE_CLUB : (teams[0]?.contactLabelId ?? WHOLE_CLUB);
  }

  private isBelow(team: ContactLabel, managed: ReadonlySet<number>, labels: ContactLabel[]): boolean {
    let label: ContactLabel | undefined = team;
    for (let steps = 0; label && steps < 10; steps++) {
      if (managed.has(label.contactLabelId)) return true;
      const { parentContactLabelId }: ContactLabel = label;
      label = labels.find((other) => other.contactLabelId === parentContactLabelId);
    }
    return false;
  }
}
