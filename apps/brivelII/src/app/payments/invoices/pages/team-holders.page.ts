import { Component, computed, inject, input, numberAttribute, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { ModalService, panel } from '@app/shared/modal.service';
import { amountAsked, isCollected } from '@common/invoices';
import { sumOf } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { TeamChoiceComponent } from '../components/team-choice.component';
import { shareOf } from '../data/membership-rows';
import { TeamFeesService } from '../data/team-fees.service';
import { TeamPaymentsService, WHOLE_CLUB } from '../data/team-payments.service';
import { membershipPurchase, paymentDetails } from '../invoices.screens';

type Group = 'paid' | 'outstanding' | 'none';

interface Row {
  contact: Contact;
  invoices: Invoice[];
  total: number;
}

/** Who of a team has a membership or a pass, who owes for one, and who has none. */
@Component({
  selector: 'app-team-payments-holders',
  imports: [
    ionic,
    NotLoadedComponent,
    DateTimePipe,
    MoneyPipe,
    StandardHeaderComponent,
    TeamChoiceComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './team-holders.page.html',
})
export class TeamHoldersPage {
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly cps = inject(ClubProductsService);
  private readonly fees = inject(TeamFeesService);
  private readonly modals = inject(ModalService);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly toasts = inject(ToastService);

  readonly feeType = input.required<'memberships' | 'passes'>();
  readonly contactLabelId = input.required({ transform: numberAttribute });

  private readonly type = computed(() =>
    this.feeType() === 'passes' ? ProductType.Pass : ProductType.Membership,
  );
  private readonly isForced = signal(false);
  protected readonly loading = resource({
    params: () => (this.club().club ? { type: this.type(), team: this.contactLabelId() } : undefined),
    loader: ({ params: { type, team } }) =>
      this.fees.fees(team, type === ProductType.Pass ? 'pass' : 'membership', type, this.isForced()),
  });
  /** Until when the team's members have to have a membership; 0 for a team that requires none. */
  protected readonly requiredBy = resource({
    params: () => (this.club().club && this.feeType() === 'memberships' ? this.contactLabelId() : undefined),
    loader: async ({ params: team }) => {
      const season = await this.cps.getCurrentClubSeason();
      const required = season && (await this.cps.getSeasonRequiredProducts(season.clubSeasonId));
      const row =
        required && required.stripeProductLabels.find(({ contactLabelId }) => contactLabelId === team);
      return (row && row.requiredDueDate) || 0;
    },
  });
  protected readonly isTeam = computed(() => this.contactLabelId() !== WHOLE_CLUB);
  protected readonly currency = computed(() => this.club().currency);
  protected readonly isTreasurer = this.teamPayments.isTreasurer;

  /** Of passes there are several. */
  protected readonly product = signal('');
  protected readonly products = computed(() => [
    ...new Set(
      (this.loading.value() || []).flatMap(({ invoices, paidInvoices }) =>
        [...invoices, ...paidInvoices].flatMap(({ invoiceProducts: [line] }) => line?.title ?? []),
      ),
    ),
  ]);
  protected readonly groups = computed(() => {
    const groups: Record<Group, Row[]> = { paid: [], outstanding: [], none: [] };
    const fits = ({ invoiceProducts: [line] }: Invoice) => !this.product() || line?.title === this.product();
    for (const { contact, invoices, paidInvoices } of this.loading.value() || []) {
      const open = invoices.filter(fits);
      const isHeld = (invoice: Invoice) =>
        isCollected(invoice) ||
        invoice.goCardlessStatus === 'DEFERRED' ||
        invoice.paymentDueTimestamp > Date.now();
      const held = [...paidInvoices.filter(fits), ...open.filter(isHeld)];
      const owed = open.filter((invoice) => !isHeld(invoice));
      const row = (list: Invoice[]) => ({
        ...{ contact, invoices: list },
        total: sumOf(list.map((one) => amountAsked(shareOf(one, contact.userAccountId)))),
      });
      // Of passes somebody may have one and owe for another.
      if (held.length && (!owed.length || this.feeType() === 'passes')) groups.paid.push(row(held));
      if (owed.length) groups.outstanding.push(row(owed));
      if (held.length || owed.length) continue;
      if (this.isTeam()) groups.none.push(row([]));
    }
    const order: Group[] = ['outstanding', 'none', 'paid'];
    return order
      .map((group) => ({
        group,
        rows: groups[group].sort((one, other) => one.contact.lastName.localeCompare(other.contact.lastName)),
      }))
      .filter(({ rows }) => rows.length);
  });

  /** Who has none can be given one. */
  protected async open({ contact, invoices }: Row): Promise<void> {
    // Coaches take money for memberships, but not for passes.
    if (this.feeType() === 'passes' && !this.isTreasurer()) {
      return this.toasts.presentToast('teamPayments.membershipsPage.onlyAdmins');
    }
    const changed = invoices.length
      ? await this.modals.open(paymentDetails, { contact, invoices, kind: this.feeType() }, panel)
      : this.isTreasurer() &&
        (await this.modals.open(
          membershipPurchase,
          {
            ...{ targetUserAccountId: contact.userAccountId, adminView: true, invoices: [] },
            onlyShowProductTypeId: this.type(),
          },
          { ...panel, stack: true },
        ));
    if (changed) this.reload();
  }

  protected reload(): void {
    this.isForced.set(true);
    this.loading.reload();
  }
}
