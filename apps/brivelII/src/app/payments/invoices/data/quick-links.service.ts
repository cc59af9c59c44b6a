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
import { type Refusal, refusal } from './refusals';
import { TeamPaymentsService } from './team-payments.service';

/** The short ways to what a club does with money. */
@Injectable({ providedIn: 'root' })
export class QuickLinksService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly rights = inject(RightsService).rights;
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly toasts = inject(ToastService);

  /** Whether the first page offers them: to who manages a team or keeps books, unless they are kept from money. */
  readonly buttonPermission: Observable<boolean> = inject(RightsService).changes.pipe(
    map(({ isManager, canManagePayments, canManageSectionPayments, noPayments, kestroOnly }) => {
      const charges = isManager || canManagePayments || canManageSectionPayments;
      return charges && !noPayments && !kestroOnly;
    }),
    distinctUntilChanged(),
  );

  /** Whether they open by themselves: once, on the first day of who runs a club. */
  async openDayOne(): Promise<boolean> {
    const member = await firstDefinedValue(this.account.member);
    const isOffered = this.rights().clubAdmin && (await firstDefinedValue(this.buttonPermission));
    if (!isOffered || Date.now() - (member.address?.createdTimestamp ?? 0) > DAY_MS) return false;
    return (await firstDefinedValue(this.userActions.hasAction('openedQuickLinksDayOne'))) === false;
  }

  /** With a kind of product it goes on at once with what there is to sell. */
  async open(productTarget?: ProductType): Promise<void> {
    await this.modals.open(paymentRequest, { productTarget }, { ...sidePanel, stack: true });
  }

  /** Goes on at once with charging for one kind. */
  async charge(kind: FeeKind): Promise<void> {
    await this.modals.open(paymentRequest, { charged: kind }, { ...sidePanel, stack: true });
  }

  /** Goes on with an event of the person's only team, or of one that they choose. */
  async chooseEvent(stack: IonNav, purpose: EventPurpose): Promise<void> {
    const userTeams = await (purpose === 'fine' ? this.chargedTeams() : this.managedTeams());
    const [myTeam, another] = userTeams;
    if (!myTeam) return this.toasts.presentToast('chooseTeam.none');
    if (!another) return void (await stack.push(await eventSelector(), { myTeam, purpose }));
    await stack.push(await teamChooser(), { userTeams, purpose, showSearch: true });
  }

  /** Leads to a match to write about. While the club has no reports, whoever sets it up switches them on first. */
  async writeReport(stack: IonNav): Promise<void> {
    const currentClub = this.account.clubService.getCurrentClub();
    if (reportsOn(currentClub)) return this.chooseEvent(stack, 'matchReport');
    await stack.push(await activateReports(), {
      currentClub,
      currentUser: this.account.getCurrentUser(),
      navId: 'quickLinksNav',
      myTeams: await this.managedTeams(),
    });
  }

  /** Who keeps the books of a section fines the players of its teams, and manages none of them. */
  private async chargedTeams(): Promise<ContactLabel[]> {
    const teams = await this.managedTeams(true);
    const charged = new Set(this.teamPayments.teamsIManage().map(({ contactLabelId }) => contactLabelId));
    return teams.filter(({ contactLabelId }) => charged.has(contactLabelId));
  }

  /** All teams of the club for who runs it. */
  private async managedTeams(seesAll = this.rights().clubAdmin): Promise<ContactLabel[]> {
    const { addressLabels } = this.account.getCurrentUser();
    const managed = await firstDefinedValue(
      this.labels.getTeamsIManage(addressLabels, false, undefined, seesAll),
    );
    return managed.filter((label) => label.displayTeam && isInCurrentSeason(label));
  }

  /** Explains why that isn't possible, with a way forward. True once what was missing has been made. */
  async noAccess(kind: Refusal, title = '', isSold = false): Promise<boolean> {
    const refused = { ...refusal(kind, title, this.rights().canManagePayments), isSold };
    if ((await this.modals.open(sorryPage, { refused }, bottomSheet)) !== 'product') return false;
    return !!(await this.modals.open(productEditor, { productInput: refused.product }, sidePanel));
  }
}
