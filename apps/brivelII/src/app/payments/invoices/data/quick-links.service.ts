import { inject, Injectable } from '@angular/core';
import { activateReports } from '@app/club/club.screens';
import { reportsOn } from '@app/club/data/news';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isInCurrentSeason } from '@common/members';
import type { ProductType } from '@common/product-type';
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
@Injectable({ providedIn: 'root' })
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
      const charges = isManager || canManagePayments || canManageSectionPayments;
      return charges && !noPayments && !kestroOnly;
    }),
    distinctUntilChanged(),
  );

  /** Whether the shortcuts open by themselves. That happens once, on an administrator's first day. */
  async openDayOne(): Promise<boolean> {
    const member = await firstDefinedValue(this.account.member);
    const isOffered = this.rights().clubAdmin && (await firstDefinedValue(this.buttonPermission));
    if (!isOffered || Date.now() - (member.address?.createdTimestamp ?? 0) > DAY_MS) return false;
    return (await firstDefinedValue(this.userActions.hasAction('openedQuickLinksDayOne'))) === false;
  }

  /** Opens the shortcuts. With a type of product, it directly shows the products that can be sold. */
  async openQuickLinks(productTarget?: ProductType): Promise<void> {
    await this.modals.open(paymentRequest, { productTarget }, { ...sidePanel, stack: true });
  }

  /** Opens the page that charges members for this type of fee. */
  async openChargePage(kind: FeeKind): Promise<void> {
    await this.modals.open(paymentRequest, { charged: kind }, { ...sidePanel, stack: true });
  }

  /** Lets the user choose an event. If they have several teams, they first choose a team. */
  async chooseEvent(stack: IonNav, purpose: EventPurpose): Promise<void> {
    const userTeams = await (purpose === 'fine' ? this.getTeamsToCharge() : this.getManagedTeams());
    const [myTeam, another] = userTeams;
    if (!myTeam) return this.toasts.presentToast('chooseTeam.none');
    if (!another) return void (await stack.push(await eventSelector(), { myTeam, purpose }));
    await stack.push(await teamChooser(), { userTeams, purpose, showSearch: true });
  }

  /**
   * Lets the user choose a match to write a report about. If the club has no match reports yet, they are first asked to
   * turn them on.
   */
  async writeReport(stack: IonNav): Promise<void> {
    const currentClub = this.account.clubService.getCurrentClub();
    if (reportsOn(currentClub)) return this.chooseEvent(stack, 'matchReport');
    await stack.push(await activateReports(), {
      currentClub,
      currentUser: this.account.getCurrentUser(),
      navId: 'quickLinksNav',
      myTeams: await this.getManagedTeams(),
    });
  }

  /** The teams whose members the user can fine. A section's treasurer can do this without managing the teams. */
  private async getTeamsToCharge(): Promise<ContactLabel[]> {
    const teams = await this.getManagedTeams(true);
    const charged = new Set(this.teamPayments.teamsIManage().map(({ contactLabelId }) => contactLabelId));
    return teams.filter(({ contactLabelId }) => charged.has(contactLabelId));
  }

  /** The teams that the user manages. Administrators get all of them. */
  private async getManagedTeams(seesAll = this.rights().clubAdmin): Promise<ContactLabel[]> {
    const { addressLabels } = this.account.getCurrentUser();
    const managed = await firstDefinedValue(
      this.labels.getTeamsIManage(addressLabels, false, undefined, seesAll),
    );
    return managed.filter((label) => label.displayTeam && isInCurrentSeason(label));
  }

  /**
   * Explains why something isn't possible, and what the user can do instead. Returns true if they have created the
   * missing product.
   */
  async noAccess(kind: Refusal, title = '', isSold = false): Promise<boolean> {
    const refused = { ...createRefusal(kind, title, this.rights().canManagePayments), isProductSold: isSold };
    if ((await this.modals.open(sorryPage, { refused }, bottomSheet)) !== 'product') return false;
    return !!(await this.modals.open(productEditor, { productInput: refused.product }, sidePanel));
  }
}
