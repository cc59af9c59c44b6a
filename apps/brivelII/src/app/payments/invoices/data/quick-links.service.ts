import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isInCurrentSeason } from '@common/members';
import type { ProductType } from '@common/product-type';
import { usesMatchReports } from '@common/site-pages';
import { DAY_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { IonNav } from '@ionic/angular/ion-nav';
import { distinctUntilChanged, map, type Observable } from 'rxjs';
import { productEditor } from '../../products/products.screens';
import { eventSelector, paymentRequest, sorryPage, teamChooser } from '../invoices.screens';
import type { EventPurpose, FeeKind } from './quick-entries';
import { createRefusal, type Refusal } from './refusals';
import { TeamPaymentsService } from './team-payments.service';

/** Opens the shortcuts for charging members and reviewing payments. */
@Service()
export class QuickLinksService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly rights = inject(RightsService).rights;
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly toasts = inject(ToastService);

  /** Whether the home page shows the shortcuts. They are for managers and treasurers with access to payments. */
  readonly buttonPermission: Observable<boolean> = inject(RightsService).rightsChanges.pipe(
    map(({ isManager, canManagePayments, canManageSectionPayments, noPayments, kestroOnly }) => {
      const canCharge = isManager || canManagePayments || canManageSectionPayments;
      return canCharge && !noPayments && !kestroOnly;
    }),
    distinctUntilChanged(),
  );

  /** Whether the shortcuts open by themselves. That happens once, on an administrator's first day. */
  async openDayOne(): Promise<boolean> {
    const member = await firstDefinedValue(this.account.member);
    const isPermitted = this.rights().clubAdmin && (await firstDefinedValue(this.buttonPermission));
    const joinedAt = member.address?.createdTimestamp ?? 0;
    const isFirstDay = Date.now() - joinedAt <= DAY_MS;
    if (!isPermitted || !isFirstDay) return false;

    const wasOpened = await firstDefinedValue(this.userActions.hasAction('openedQuickLinksDayOne'));
    return wasOpened === false;
  }

  /** Opens the shortcuts. With a type of product, it directly shows the products that can be sold. */
  async openQuickLinks(productTarget?: ProductType): Promise<void> {
    await this.modals.open(paymentRequest, { productTarget }, { ...sidePanel, hasPageStack: true });
  }

  /** Opens the page that charges members for this type of fee. */
  async openChargePage(kind: FeeKind): Promise<void> {
    await this.modals.open(paymentRequest, { feeToCharge: kind }, { ...sidePanel, hasPageStack: true });
  }

  /** Lets the user choose an event. If they have several teams, they first choose a team. */
  async chooseEvent(stack: IonNav, purpose: EventPurpose): Promise<void> {
    const teams = await (purpose === 'fine' ? this.getTeamsToCharge() : this.getManagedTeams());
    const [firstTeam] = teams;
    if (!firstTeam) {
      await this.toasts.presentToast('chooseTeam.none');
    } else if (teams.length === 1) {
      await stack.push(await eventSelector(), { myTeam: firstTeam, purpose });
    } else {
      await stack.push(await teamChooser(), { userTeams: teams, purpose, showSearch: true });
    }
  }

  /**
   * Lets the user choose a match to write a report about. If the club has no match reports yet, they are first asked to
   * turn them on.
   */
  async writeReport(stack: IonNav): Promise<void> {
    const currentClub = this.account.clubService.getCurrentClub();
    if (usesMatchReports(currentClub)) {
      await this.chooseEvent(stack, 'matchReport');
      return;
    }

    const { activateReports } = await import('@app/club/club.screens');
    const activationPage = await activateReports();
    await stack.push(activationPage, {
      currentClub,
      currentUser: this.account.getCurrentUser(),
      navId: 'quickLinksNav',
      myTeams: await this.getManagedTeams(),
    });
  }

  /** The teams whose members the user can fine. A section's treasurer can do this without managing the teams. */
  private async getTeamsToCharge(): Promise<ContactLabel[]> {
    const teams = await this.getManagedTeams({ seesAll: true });
    const chargeableIds = new Set(
      this.teamPayments.teamsIManage().map(({ contactLabelId }) => contactLabelId),
    );
    return teams.filter(({ contactLabelId }) => chargeableIds.has(contactLabelId));
  }

  /** The teams that the user manages. Administrators get all of them. */
  private async getManagedTeams({ seesAll = this.rights().clubAdmin } = {}): Promise<ContactLabel[]> {
    const { addressLabels } = this.account.getCurrentUser();
    const labels = await firstDefinedValue(
      this.labels.getLabelsIManage(addressLabels, { onlyTeams: true, wholeTree: seesAll }),
    );
    return labels.filter((label) => label.displayTeam && isInCurrentSeason(label));
  }

  /**
   * Explains why something isn't possible, and what the user can do instead. Returns true if they have created the
   * missing product.
   */
  async noAccess(refusal: Refusal, title = '', canReviewOwnTeams = false): Promise<boolean> {
    const { canManagePayments } = this.rights();
    const refused = { ...createRefusal(refusal, title, canManagePayments), canReviewOwnTeams };
    const answer = await this.modals.open(sorryPage, { refused }, bottomSheet);
    if (answer !== 'product') return false;

    const newProduct = await this.modals.open(productEditor, { productInput: refused.product }, sidePanel);
    return !!newProduct;
  }
}
