import {
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  model,
  output,
  resource,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { PaymentStringPipe } from '@app/shared/pipes/payment-string.pipe';
import { Task } from '@app/shared/task';
import { isOnSale, isPaid } from '@common/invoices';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CreateInvoicesRequest, Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { JoinedTeamsService } from '../../invoices/data/joined-teams.service';
import { priceOptionsOf } from '../../invoices/data/membership-options';
import { type PaymentResult, PaymentUtilsService } from '../../invoices/data/payment-utils.service';
import { UnpaidOrdersService } from '../../invoices/data/unpaid-orders.service';
import { ClubProductsService } from '../data/club-products.service';
import { isActiveConcession } from '../data/concession-rows';
import { getOptionName, getPaymentTerms, getPriceOptions } from '../data/ordered-options';
import { PassBuyersService } from '../data/pass-buyers.service';
import { PassService } from '../data/pass.service';
import { getProductPictureUrl } from '../data/product-picture';
import { ProductTeamsService } from '../data/product-teams.service';

/** The card lists this many events, and only counts the others. */
const MAX_LISTED_EVENTS = 4;

const isEventFull = ({ spacesAvailable = 0, spacesTaken = 0 }: EventFixture) =>
  spacesTaken >= spacesAvailable;

/** Shows a pass: its events, the family members who have it, and a button to buy it for somebody in the family. */
@Component({
  selector: 'app-pass-card',
  imports: [
    ionic,
    DateTimePipe,
    LoadingStateComponent,
    MoneyPipe,
    PaymentStringPipe,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './pass-card.component.html',
  styleUrl: './pass-card.component.css',
})
export class PassCardComponent {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly buyerFinder = inject(PassBuyersService);
  private readonly products = inject(ClubProductsService);
  private readonly language = inject(LanguageService);
  private readonly joinedTeams = inject(JoinedTeamsService);
  private readonly passes = inject(PassService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly productTeams = inject(ProductTeamsService);
  private readonly toasts = inject(ToastService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);

  readonly pass = model.required<Product>();
  readonly passEvents = input<EventFixture[]>([]);
  /** Whether the card is on the page of an event. Its title then opens the details of the pass. */
  readonly inEvent = input(false);
  readonly previewFromProducts = input(false);
  /**
   * On the page of an event, the ids of the members who haven't paid for the event. The pass is only offered to them.
   */
  readonly eventUsersNotPaid = input<readonly number[]>();
  readonly passComplete = output();

  protected readonly getOptionName = getOptionName;
  protected readonly buyers = resource({
    // If only the price changes, the buyers stay the same and don't have to be loaded again.
    params: () => this.pass().stripeProductId,
    loader: () => this.buyerFinder.findBuyers(this.pass()),
  });
  protected readonly loadedBuyers = computed(
    () => (this.buyers.hasValue() && this.buyers.value()) || { holders: [], usersCanBuy: [] },
  );
  protected readonly usersCanBuy = computed(() => {
    const { usersCanBuy } = this.loadedBuyers();
    const unpaidIds = this.eventUsersNotPaid();
    return unpaidIds
      ? usersCanBuy.filter(({ userAccountId }) => unpaidIds.includes(userAccountId))
      : usersCanBuy;
  });
  /**
   * With several family members nobody is selected at first, so that a parent doesn't buy the pass for the wrong
   * person.
   */
  protected readonly selectedUser = linkedSignal({
    source: computed(() =>
      this.usersCanBuy()
        .map(({ userAccountId }) => userAccountId)
        .join(),
    ),
    computation: () => {
      const members = untracked(this.usersCanBuy);
      const hasChoice = members.length > 1;
      return hasChoice ? undefined : members[0];
    },
  });
  /**
   * The only family member who can get the pass, unless that is the user. The card shows the name, for example that of
   * a child.
   */
  protected readonly onlyRelative = computed(() => {
    const buyers = this.usersCanBuy();
    const [firstBuyer] = buyers;
    const { userAccountId } = this.account.getCurrentUser();
    const isOnlyOther = buyers.length === 1 && firstBuyer?.userAccountId !== userAccountId;
    return isOnlyOther ? firstBuyer : undefined;
  });
  protected readonly options = computed(() => getPriceOptions(this.pass()));
  protected readonly hasOptions = computed(() => this.pass().concessionaryProducts.some(isActiveConcession));
  protected readonly selectedOption = linkedSignal(() => (this.hasOptions() ? undefined : this.options()[0]));
  protected readonly paymentTerms = computed(() =>
    getPaymentTerms(this.pass(), this.selectedOption() ?? this.pass()),
  );
  protected readonly listedEvents = computed(() => this.passEvents().slice(0, MAX_LISTED_EVENTS));
  protected readonly unlistedEventCount = computed(
    () => this.passEvents().length - this.listedEvents().length,
  );
  protected readonly isPassOnSale = computed(() => isOnSale(this.pass()));
  private readonly eventsWithLimitedPlaces = computed(() =>
    this.passEvents().filter(({ spacesAvailable = 0 }) => spacesAvailable > 0),
  );
  protected readonly fullEventCount = computed(
    () => this.eventsWithLimitedPlaces().filter(isEventFull).length,
  );
  /** The number of events that have a limited number of places and aren't full yet. */
  protected readonly limitedEventCount = computed(
    () => this.eventsWithLimitedPlaces().length - this.fullEventCount(),
  );
  protected readonly pictureUrl = computed(() => getProductPictureUrl(this.pass().clubMedias));
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  protected readonly teamNames = computed(() =>
    this.productTeams.getTeamNames(this.pass().contactLabelIds, this.labels() ?? []).join(', '),
  );

  protected readonly buy = new Task(() => this.buyPass());

  private async buyPass(): Promise<void> {
    const member = this.selectedUser();
    const option = this.selectedOption();
    if (!member || !option || this.previewFromProducts()) return;

    const isPassNeeded = await this.checkPassIsNeeded(member);
    if (!isPassNeeded) {
      this.buyers.reload();
      return;
    }

    const teams = await this.chooseTeams(option);
    if (!teams) return;

    const isConfirmed = await this.paymentUtils.confirmOrder({ ...this.pass(), cost: option.cost });
    if (!isConfirmed) return;

    await this.orderPass(member, option, teams);
  }

  private async orderPass(member: Contact, option: Price, teams: number[]): Promise<void> {
    const canBePaidInApp = this.paymentUtils.canBePaidInApp(this.pass());
    const teamsToJoin = teams.length ? { userTeams: [{ userAccountId: member.userAccountId, teams }] } : {};
    // The order already names the teams. The checkout would ask for them, but free passes and passes that are paid
    // directly to the club skip the checkout.
    const order = { ...(await this.createOrder(member, option)), ...teamsToJoin };
    const invoices = await this.unpaidOrders.placeOrder(order, option);
    if (!invoices) {
      await this.reloadPass();
      return;
    }

    const [invoice] = invoices;
    if (!invoice) return;

    if (!canBePaidInApp && !isPaid(invoice)) {
      void this.toasts.presentToast(this.language.text('pass.ordered', { name: member.firstName }));
    }
    const hasPaid = canBePaidInApp && (await this.payInvoice({ ...invoice, ...teamsToJoin }));
    this.buyers.reload();
    if (hasPaid) {
      this.passComplete.emit();
    }
  }

  /** The order for a pass. The user pays, even if the pass is for another member of the family. */
  private async createOrder(member: Contact, option: Price): Promise<CreateInvoicesRequest> {
    const { firstName, lastName, userAccountId } = this.account.getCurrentUser();
    const payerName = fullName({ firstName, lastName });
    const club = this.clubs.getCurrentClub();
    const description = await this.language.textForMembers(club, 'payments.memberships.purchasedBy', {
      name: payerName,
    });
    return {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description,
      paymentDueDate: -1,
      invoiceItems: [
        {
          stripeInvoiceProductId: option.currentStripeInvoiceProductId,
          userAccountId: member.userAccountId,
          notes: description,
        },
      ],
    };
  }

  /** Lets the person choose the teams that come with the pass. Returns undefined if they cancel. */
  private async chooseTeams({ stripeProductId }: Price): Promise<number[] | undefined> {
    const options = priceOptionsOf(this.pass(), true);
    const selectedOption = options.find((option) => option.stripeProductId === stripeProductId);
    return selectedOption ? this.joinedTeams.chooseTeams(selectedOption) : [];
  }

  /**
   * Checks that the member doesn't have the pass yet. The other parent may have bought it since the card was opened.
   */
  private async checkPassIsNeeded({ userAccountId, firstName }: Contact): Promise<boolean> {
    const optionIds = this.options().map(({ stripeProductId }) => stripeProductId);
    const hasPass = await this.paymentUtils.userHasProduct(userAccountId, optionIds);
    if (hasPass) {
      void this.toasts.presentToast(this.language.text('pass.held', { name: firstName }));
    }
    const hasRequestFailed = hasPass === undefined;
    return !hasPass && !hasRequestFailed;
  }

  /** Loads the pass again after an order has failed, because its price may have changed. */
  private async reloadPass(): Promise<void> {
    const latestPass = await this.products.reloadProduct(this.pass());
    if (!latestPass) return;

    this.pass.set(latestPass);
    // If only one price is left, `selectedOption` already contains it.
    const selectedId = this.selectedOption()?.stripeProductId;
    this.selectedOption.set(this.options().find(({ stripeProductId }) => stripeProductId === selectedId));
  }

  private async payInvoice(invoice: Invoice): Promise<PaymentResult> {
    const result = await this.paymentUtils.payNow(invoice, { needsReload: true });
    if (!result) {
      await this.unpaidOrders.offerToCancelOrders(invoice);
    }
    return result;
  }

  protected async openPass(): Promise<void> {
    if (!this.inEvent()) return;
    await this.passes.openPass(this.pass(), { eventUsersNotPaid: this.eventUsersNotPaid() });
    this.buyers.reload();
  }
}
