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
import type { Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { JoinedTeamsService } from '../../invoices/data/joined-teams.service';
import { priceOptionsOf } from '../../invoices/data/membership-options';
import { type PaymentResult, PaymentUtilsService } from '../../invoices/data/payment-utils.service';
import { UnpaidOrdersService } from '../../invoices/data/unpaid-orders.service';
import { ClubProductsService } from '../data/club-products.service';
import { isAskedFor } from '../data/concession-rows';
import { optionName, orderedOptions, termsOf } from '../data/ordered-options';
import { PassBuyersService } from '../data/pass-buyers.service';
import { PassService } from '../data/pass.service';
import { productPicture } from '../data/product-picture';
import { ProductTeamsService } from '../data/product-teams.service';

/** The card lists this many events, and only counts the others. */
const SHOWN = 4;

const isFull = ({ spacesAvailable = 0, spacesTaken = 0 }: EventFixture) => spacesTaken >= spacesAvailable;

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
  private readonly buyersOf = inject(PassBuyersService);
  private readonly cps = inject(ClubProductsService);
  private readonly language = inject(LanguageService);
  private readonly joined = inject(JoinedTeamsService);
  private readonly passes = inject(PassService);
  private readonly pus = inject(PaymentUtilsService);
  private readonly teamsOf = inject(ProductTeamsService);
  private readonly toasts = inject(ToastService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);

  readonly pass = model.required<Product>();
  readonly passEvents = input<EventFixture[]>([]);
  /** Whether the card is on the page of an event. There, it links to the page of the pass. */
  readonly inEvent = input(false);
  readonly previewFromProducts = input(false);
  /** On the page of an event: the members who haven't paid for it. The pass is only offered to them. */
  readonly eventUsersNotPaid = input<readonly number[]>();
  readonly passComplete = output();

  protected readonly optionName = optionName;
  protected readonly buyers = resource({
    // If only the price changes, the buyers stay the same and don't have to be loaded again.
    params: () => this.pass().stripeProductId,
    loader: () => this.buyersOf.find(this.pass()),
  });
  protected readonly known = computed(
    () => (this.buyers.hasValue() && this.buyers.value()) || { holders: [], usersCanBuy: [] },
  );
  protected readonly usersCanBuy = computed(() => {
    const needing = this.eventUsersNotPaid();
    return this.known().usersCanBuy.filter(({ userAccountId }) => needing?.includes(userAccountId) ?? true);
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
      return members.length > 1 ? undefined : members[0];
    },
  });
  /** The only person who can get the pass, if it isn't the user. The card then names them, such as the user's child. */
  protected readonly onlyRelative = computed(() => {
    const [member, another] = this.usersCanBuy();
    const { userAccountId } = this.account.getCurrentUser();
    return !another && member?.userAccountId !== userAccountId ? member : undefined;
  });
  protected readonly options = computed(() => orderedOptions(this.pass()));
  protected readonly hasOptions = computed(() => this.pass().concessionaryProducts.some(isAskedFor));
  protected readonly option = linkedSignal(() => (this.hasOptions() ? undefined : this.options()[0]));
  protected readonly terms = computed(() => termsOf(this.pass(), this.option() ?? this.pass()));
  protected readonly days = computed(() => this.passEvents().slice(0, SHOWN));
  protected readonly more = computed(() => this.passEvents().length - this.days().length);
  protected readonly isAvailable = computed(() => isOnSale(this.pass()));
  private readonly withPlaces = computed(() =>
    this.passEvents().filter(({ spacesAvailable = 0 }) => spacesAvailable > 0),
  );
  protected readonly full = computed(() => this.withPlaces().filter(isFull).length);
  /** How many events have a limited number of places, and some left. */
  protected readonly limited = computed(() => this.withPlaces().length - this.full());
  protected readonly picture = computed(() => productPicture(this.pass().clubMedias));
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  protected readonly teams = computed(() =>
    this.teamsOf.getTeamNames(this.pass().contactLabelIds, this.labels() ?? []).join(', '),
  );

  protected readonly buy = new Task(async () => {
    const [member, option] = [this.selectedUser(), this.option()];
    if (!member || !option || this.previewFromProducts()) return;
    if (!(await this.isNeeded(member))) return void this.buyers.reload();

    const teams = await this.chooseTeams(option);
    if (!teams || !(await this.pus.confirmOrder({ ...this.pass(), cost: option.cost }))) return;

    const { userAccountId: memberId, firstName: memberName } = member;
    const joined = teams.length ? { userTeams: [{ userAccountId: memberId, teams }] } : {};
    const { firstName, lastName, userAccountId } = this.account.getCurrentUser();
    const name = fullName({ firstName, lastName });
    const description = this.language.text('payments.memberships.purchasedBy', { name });
    const { currentStripeInvoiceProductId: stripeInvoiceProductId } = option;
    const wish = {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description,
      paymentDueDate: -1,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId: memberId, notes: description }],
      // The order already names the teams, because free passes and those paid directly to the club skip the checkout.
      ...joined,
    };
    const takesPayments = this.pus.canBePaidInApp(this.pass());
    const invoices = await this.unpaidOrders.placeOrder(wish, option);
    if (!invoices) return this.lookAgain();

    const [invoice] = invoices;
    if (!invoice) return;

    if (!takesPayments && !isPaid(invoice)) {
      void this.toasts.presentToast(this.language.text('pass.ordered', { name: memberName }));
    }
    const hasPaid = takesPayments && (await this.pay({ ...invoice, ...joined }));
    this.buyers.reload();
    if (hasPaid) {
      this.passComplete.emit();
    }
  });

  /** Lets the person choose the teams that come with the pass. Returns undefined if they cancel. */
  private async chooseTeams({ stripeProductId }: Price): Promise<number[] | undefined> {
    const chosen = priceOptionsOf(this.pass(), true).find(
      (option) => option.stripeProductId === stripeProductId,
    );
    return chosen ? this.joined.chooseTeams(chosen) : [];
  }

  /**
   * Checks that the member doesn't have the pass yet. The other parent may have bought it since the card was opened.
   */
  private async isNeeded({ userAccountId, firstName: name }: Contact): Promise<boolean> {
    const ids = this.options().map(({ stripeProductId }) => stripeProductId);
    const held = await this.pus.userHasProduct(userAccountId, ids);
    if (held) {
      void this.toasts.presentToast(this.language.text('pass.held', { name }));
    }
    return held === false;
  }

  private async lookAgain(): Promise<void> {
    const now = await this.cps.soldNow(this.pass());
    if (!now) return;
    this.pass.set(now);
    const id = this.option()?.stripeProductId;
    this.option.set(this.options().find(({ stripeProductId }) => stripeProductId === id));
  }

  private async pay(invoice: Invoice): Promise<PaymentResult> {
    const result = await this.pus.payNow(invoice, true);
    if (!result) {
      await this.unpaidOrders.offerToCancelOrders(invoice);
    }
    return result;
  }

  protected async open(): Promise<void> {
    if (!this.inEvent()) return;
    await this.passes.openPass(this.pass(), { eventUsersNotPaid: this.eventUsersNotPaid() });
    this.buyers.reload();
  }
}
