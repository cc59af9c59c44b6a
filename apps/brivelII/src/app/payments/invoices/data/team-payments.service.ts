import { computed, inject, Injectable, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstDefinedValue } from '@common/loadable';
import {
  isInCurrentSeason,
  isLive,
  labelsById,
  managerLabelIds,
  treasurerLabelIds,
  withDescendantLabels,
} from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { map } from 'rxjs';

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
export type FeeFilter = 'all' | 'matchFee' | 'ticket' | 'membership';

/** Used in place of a team's id. For managers without access to all payments, it stands for all of their teams. */
export const WHOLE_CLUB = -1;

/** The data that the pages for team payments share: the user's teams and the selected one. */
@Injectable({ providedIn: 'root' })
export class TeamPaymentsService {
  private readonly cls = inject(ContactLabelService);
  private readonly navigation = inject(NavController);
  private readonly account = inject(UserAccountService);
  private readonly resolution = inject(ResolutionService);
  private readonly rights = inject(RightsService).rights;

  /** The id of the team that was opened last. */
  private readonly lastTeamId = signal(0);
  private readonly club = toSignal(inject(ClubService).currentClub.pipe(map(({ club }) => club)), {
    requireSync: true,
  });
  /** The ids of the passes in the filter, or undefined if the user hasn't chosen any in this club yet. */
  readonly passProductFilterIds = linkedSignal<string, number[] | undefined>({
    source: this.club,
    computation: () => undefined,
  });
  /** The filter for the list of unpaid fees. */
  readonly paymentType = linkedSignal<string, FeeFilter | undefined>({
    source: this.club,
    computation: () => undefined,
  });

  /** Whether the user manages the payments of the whole club. */
  readonly isTreasurer = computed(() => this.rights().canManagePayments);
  private readonly labels = toSignal(this.cls.allContactLabels);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  private readonly loadedRights = toSignal(inject(RightsService).loadedRights);
  private readonly chargeableLabels = computed(() => {
    const [labels, rights] = [this.labels(), this.loadedRights()];
    if (!labels || !rights) return undefined;

    const current = labels.filter((label) => isLive(label) && isInCurrentSeason(label));
    if (rights.canManagePayments) return current;

    const { addressLabels } = this.user();
    const kept = rights.noPayments ? [] : treasurerLabelIds(addressLabels, labelsById(labels));
    const managed = withDescendantLabels([...managerLabelIds(addressLabels), ...kept], labelsById(labels));
    return current.filter(({ contactLabelId }) => managed.has(contactLabelId));
  });
  /** The ids of the teams and groups whose members the user can charge. */
  readonly chargeableLabelIds = computed(
    () => new Set(this.chargeableLabels()?.map(({ contactLabelId }) => contactLabelId)),
  );
  private readonly teams = computed(() => this.chargeableLabels()?.filter(({ displayTeam }) => displayTeam));
  /** The teams whose payments the user can see. */
  readonly teamsIManage = computed(() => this.teams() ?? []);
  readonly isReady = computed(() => !!this.teams());
  /** Whether the user has no access to the payments of any team. */
  readonly hasNoAccess = computed(() => this.isReady() && !this.isTreasurer() && !this.teamsIManage().length);

  /**
   * Returns the team that a page should show. A link may contain the id of a team that the user can't see. In that
   * case, the page shows their own teams.
   */
  visibleTeamId(contactLabelId: number): number {
    const isOwn = this.teamsIManage().some((team) => team.contactLabelId === contactLabelId);
    if (isOwn) return contactLabelId;
    const [only, another] = this.teamsIManage();
    return only && !another && !this.isTreasurer() ? only.contactLabelId : WHOLE_CLUB;
  }

  /** Opens the page for a type of fee, with the team that was opened last. */
  async loadFees(kind: FeeKind): Promise<void> {
    // The user's teams are only known when these have loaded.
    await firstDefinedValue(this.cls.allContactLabels);
    await this.navigation.navigateForward(this.pageUrl(kind, this.visibleTeamId(this.lastTeamId())));
  }

  async changeTeam(kind: FeeKind, contactLabelId: number): Promise<void> {
    this.lastTeamId.set(contactLabelId);
    // The page stays open and loads the other team.
    const address = this.pageUrl(kind, contactLabelId);
    await this.navigation.navigateForward(address, { animated: false, replaceUrl: true });
  }

  /** Opens the payments for an event. */
  async openReview(kind: FeeKind, contactLabelId: number, eventFixtureId: number): Promise<void> {
    await this.navigation.navigateForward(`${this.pageUrl(kind, contactLabelId)}/review/${eventFixtureId}`);
  }

  /** Opens a member with their payments. */
  async openMember(kind: FeeKind, contactLabelId: number, { userAccountId }: Contact): Promise<void> {
    await this.navigation.navigateForward(`${this.pageUrl(kind, contactLabelId)}/${userAccountId}`);
  }

  private pageUrl(kind: FeeKind, contactLabelId: number): string {
    return `/app/teamPayments/${this.resolution.isMobileResolution ? '' : 'md/'}${kind}/${contactLabelId}`;
  }
}
