/*
 * Builds a list of people with a price for each, lets the manager correct it, and then has the
 * server charge them. Once the event, the members and the labels are there, loadPeople() fetches
 * the invited people and setUpView() filters them into selectedTeam. That signal is the shared
 * state: loadPrices fills in the prices, the editing methods replace or remove rows, and the total
 * is derived from it. chargePeople asks for confirmation, sends the rows that have a price and
 * reports the outcome. If the server returns no result, the prices are loaded again and the page
 * stays open.
 */
import { Component, computed, effect, inject, input, linkedSignal, signal, untracked } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { PayerNotificationService } from '@app/payments/invoices/data/payer-notification.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isUpcoming } from '@common/events';
import { coveredPeople, firstInstalments } from '@common/invoices';
import { sumAmounts } from '@common/money';
import type { MembershipCheck } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventProductsService } from '../data/event-products.service';
import { EventRightsService } from '../data/event-rights.service';
import { shareOfInvoice } from '../data/event-tickets';
import type { InviteSummary } from '../data/invite-summary';
import type { InviteeRow } from '../data/invitee-order';
import { openEventPath } from '../events.screens';

/** A person to charge. Their price is missing until it is loaded. */
interface FeeRow extends InviteeRow {
  /**
   * Holds either a product at its full price or one of its concessions. Rows without it count as 0
   * in the total and are left out of the request.
   */
  matchFeeProduct?: Price;
}

/** Charges the players of a match their fee, or the people at another event for their tickets. */
@Component({
  selector: 'app-assign-match-fees',
  imports: [
    ionic,
    ModalHeadComponent,
    EventCardComponent,
    MoneyPipe,
    NotLoadedComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './assign-match-fees.page.html',
  styleUrl: './assign-match-fees.page.css',
})
export class AssignMatchFeesPage extends FormScreen<void> {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly fees = inject(EventFeesService);
  private readonly eventProducts = inject(EventProductsService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly addressBook = inject(AddressBookService);
  private readonly productList = inject(ClubProductsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly toasts = inject(ToastService);
  private readonly payerNotifications = inject(PayerNotificationService);
  private readonly sheets = inject(SheetsService);
  private readonly navigation = inject(NavController);
  private readonly clubs = inject(ClubService);
  protected readonly eventRights = inject(EventRightsService);

  readonly eventFixtureId = input.required<number>();
  readonly clubSeasonId = input.required<number>();
  /** The products for which people can be charged. Most people pay the first one. */
  readonly possibleProducts = input.required<Product[]>();
  /** The ids of the people to charge. Empty for everybody. */
  readonly targetUserAccountIds = input<number[]>([]);

  /**
   * Starts with the input but can be written, which reloadPrices() needs to put in newer products.
   * A change of the input replaces what was written.
   */
  private readonly products = linkedSignal(() => this.possibleProducts());
  /**
   * If the id changes, switchMap drops the stream of the earlier event, so a late answer for it
   * can't replace the new one.
   */
  private readonly loadedEvent = toSignal(
    toObservable(this.eventFixtureId).pipe(switchMap((id) => this.events.getEvent(id))),
  );
  /**
   * Turns every falsy value into undefined, so the rest of the class has one case to check for.
   */
  protected readonly event = computed(() => this.loadedEvent() || undefined);
  protected readonly isMatch = computed(() => this.event()?.eventType === 'Fixture');
  /**
   * Undefined means that the people aren't known yet, and an empty array that there is nobody to
   * charge. chargePeople stops only for the first of these through its check of the rows.
   */
  protected readonly selectedTeam = signal<FeeRow[] | undefined>(undefined);
  /** The membership of each person, by their id. */
  private readonly membershipChecks = signal<ReadonlyMap<number, MembershipCheck | undefined>>(new Map());
  /**
   * Combines two results that arrive separately. Until the memberships are checked, each contact
   * has an undefined checkedMembership. A person without a contact keeps an entry whose value is
   * undefined.
   */
  protected readonly membersById = computed(() => {
    const membershipChecks = this.membershipChecks();
    return new Map(
      this.selectedTeam()?.map(({ eventUser: { userAccountId, contact } }) => {
        const checkedMembership = membershipChecks.get(userAccountId);
        return [userAccountId, contact && { ...contact, checkedMembership }];
      }),
    );
  });
  /**
   * A person without a price adds 0, so the total is too low until the prices are loaded: costs of
   * 500 and 250 and one missing price give 750.
   */
  protected readonly total = computed(() =>
    sumAmounts((this.selectedTeam() ?? []).map(({ matchFeeProduct }) => matchFeeProduct?.cost ?? 0)),
  );
  /**
   * The first product decides the currency in which amounts are shown on this page.
   */
  protected readonly currency = computed(() => this.products()[0]?.currency ?? 'gbp');
  /** Whether the people to charge couldn't be loaded. */
  protected readonly hasPeopleError = signal(false);
  /** Whether the people are known, but their prices couldn't be loaded. */
  protected readonly arePricesMissing = computed(() => {
    const rows = this.selectedTeam();
    // True only if there are rows and none of them has a price. If 1 of 10 people has a price this
    // is false, and chargePeople can go on with that person.
    return !!rows?.length && rows.every(({ matchFeeProduct }) => !matchFeeProduct);
  });

  /** What the manager has to enter before anybody can be charged: who played in the match, or who attended the event. */
  protected readonly missingPeople = signal<'players' | 'attendance' | undefined>(undefined);

  /** Whether the manager has changed a price or left out a person. */
  protected readonly hasChanges = signal(false);

  protected readonly loadPrices = new Task(async () => {
    // The prices are predicted from the first product. Managers can move single people to another
    // product afterwards.
    const [mainProduct] = this.products();
    const pricesByMember = await this.invoices.getPredictedMatchFeeProducts({
      eventFixtureId: this.eventFixtureId(),
      clubSeasonId: this.clubSeasonId(),
      baseStripeInvoiceProductId: mainProduct?.currentStripeInvoiceProductId ?? 0,
    });
    // Without an answer the rows stay as they are. If none had a price before, arePricesMissing
    // stays true and chargePeople does nothing.
    if (!pricesByMember) return;

    // Works on the current rows, not on a copy from before the request, so a person who was
    // removed in the meantime doesn't come back. A person who is missing in the answer gets no
    // price.
    this.selectedTeam.update((rows) =>
      rows?.map((row) => ({ ...row, matchFeeProduct: pricesByMember[row.eventUser.userAccountId] })),
    );
  });

  protected readonly chargePeople = new Task(async () => {
    const event = this.event();
    const rows = this.selectedTeam();
    // From here on the same rows are used for the questions, the request and the report, so all of
    // them describe the same people.
    if (!event || !rows || this.arePricesMissing()) return;

    const areFeesCorrect = await this.alerts.confirm(
      `events.assignMatchFees.matchFeesCorrect.${event.eventType}`,
      undefined,
      'events.assignMatchFees.yes',
      'events.assignMatchFees.no',
    );
    if (!areFeesCorrect) return;

    // If the manager cancels this question, nobody is charged.
    const answer = await this.payerNotifications.askWhetherToNotify(
      rows.map(({ eventUser }) => eventUser.contact ?? eventUser),
    );
    if (!answer) return;

    const fees = feesToConfirm(rows);
    // People without a price are left out, but the message doesn't stop the others from being
    // charged. With 11 rows and 9 known prices, the manager sees the message and 9 fees are sent.
    if (fees.length < rows.length) {
      await this.showMessage(
        'events.assignMatchFees.productError',
        'events.assignMatchFees.productErrorMessage',
      );
    }
    const request = {
      eventFixtureId: event.eventFixtureId,
      clubSeasonId: this.clubSeasonId(),
      sendNotifications: answer.notify,
      confirmFeesJson: fees,
    };
    // Matches and other events are confirmed through different calls that take the same request.
    const result = this.isMatch()
      ? await this.invoices.confirmMatchFees(request)
      : await this.invoices.confirmTickets(request);
    // Without a result the page stays open with reloaded prices, so the manager can look at them
    // and confirm again.
    if (!result) {
      await this.reloadPrices();
      return;
    }

    // Waits for the report, because its message about earlier charges should be read before the
    // page closes.
    await this.reportCharges(rows, result.stripeInvoices);
    await this.events.mergeEvents([{ ...event, feesConfirmed: Date.now() }], { knownOnly: true });
    await this.close();
  });

  constructor() {
    super();
    // The effect runs again whenever one of the signals it has read changes, until all three have
    // a value. Because of the &&, the members are read only once there is an event, and the labels
    // only once there are members.
    const loadOnce = effect(() => {
      const isReady = this.event() && this.eventRights.members() && this.eventRights.allLabels();
      if (!isReady) return;
      // Destroyed before the people are loaded, so later changes to these signals don't load them
      // again and overwrite the manager's edits.
      loadOnce.destroy();
      // Without untracked, signals that loadPeople() reads before its first await would become
      // dependencies of this effect.
      untracked(() => void this.loadPeople());
    });
  }

  protected async loadPeople(): Promise<void> {
    // Clears an earlier error, so that the method can be called again after a failure.
    this.hasPeopleError.set(false);
    // Wait for all members, because people can only be charged once their names are loaded. Load the invited people
    // again, because another manager may have changed the team.
    const [hasInvitees] = await Promise.all([
      this.events.getInviteData(this.eventFixtureId(), { forceReload: true }),
      this.addressBook.waitForAllMembers(),
    ]);
    // If the invited people couldn't be loaded, setUpView() is skipped and the error is shown.
    const isPrepared = hasInvitees && (await this.setUpView());
    this.hasPeopleError.set(!isPrepared);
  }

  /** Prepares the list of people and prices. Returns false if the people can't be loaded. */
  private async setUpView(): Promise<boolean> {
    const event = this.event();
    // Returning false makes loadPeople() report the error.
    if (!event?.eventUsersData) return false;

    const isMatch = event.eventType === 'Fixture';
    const people = this.peopleToCharge(event, this.summariseInvitees(event, event.eventUsersData));
    // Before an event that isn't a match, an empty list is normal, because nobody can have
    // attended yet. For a match or a past event it means that something still has to be entered.
    // This is decided before guests, non-players and pass holders are left out, so a list that
    // only those steps empty doesn't ask for more entries.
    const canKnowPeople = isMatch || !isUpcoming(event);
    if (!people.length && canKnowPeople) {
      this.missingPeople.set(isMatch ? 'players' : 'attendance');
    }
    const peopleIds = people.map(({ userAccountId }) => userAccountId);
    const passHolderIds = isMatch
      ? new Set<number>()
      : await this.eventProducts.findPassHolders(event, peopleIds);
    // If the passes couldn't be looked up, the list isn't shown at all, because people who hold a
    // pass might otherwise be charged. For matches the set is simply empty.
    if (!passHolderIds) return false;

    // Guests are removed first, so each person is counted in one message at most. With 12 people,
    // 2 guests and 3 pass holders among the other 10, 7 rows remain. A guest who also has a pass
    // counts only as a guest.
    const members = this.leaveOutGuests(people, event);
    const payers = isMatch
      ? this.leaveOutNonPlayers(members)
      : this.leaveOutPassHolders(members, passHolderIds);
    const rows = payers.map((eventUser) => ({ eventStatus: 'selected', eventUser }));
    // sort() changes the array in place, which is fine here because map() has just created it.
    this.selectedTeam.set(rows.sort(this.eventUtils.sortListData));
    // The rows have to be in selectedTeam before this runs, because loadPrices adds prices to
    // existing rows. It isn't awaited, so the people can be shown while their prices are still
    // missing.
    if (rows.length) {
      void this.loadPrices.run();
    }
    if (isMatch) {
      void this.checkMemberships(rows);
    }
    // Only needed if particular people were chosen and at least one of them is left.
    if (this.targetUserAccountIds().length && rows.length) {
      void this.fees.explainCharging(event);
    }
    return true;
  }

  /** Returns the people who were given as an input, or otherwise everybody who played or attended. */
  private peopleToCharge(event: EventFixture, summary: InviteSummary): EventUser[] {
    const chosenIds = this.targetUserAccountIds();
    const hasChosenPeople = chosenIds.length > 0;
    const isChosen = ({ userAccountId }: EventUser) => chosenIds.includes(userAccountId);

    if (event.eventType === 'Fixture') {
      // The team sheet decides who played, and the attendance is used only if the sheet is empty.
      // Chosen people are looked for in that same list, so somebody who is in neither isn't
      // charged for a match.
      const players = summary.teamSheetList.length ? summary.teamSheetList : summary.attendance;
      return hasChosenPeople ? players.filter(isChosen) : players;
    }
    // Look among all invited people, because members can't answer that they are coming until they have a ticket.
    if (hasChosenPeople) return summary.invited.filter(isChosen);

    // Recorded attendance wins even if the event is still to come. Without it, an upcoming event
    // with 8 available people gives those 8, while a past event gives an empty list, for which
    // setUpView() asks for the attendance.
    const isBeforeEvent = !summary.attendance.length && isUpcoming(event);
    return isBeforeEvent ? summary.available : summary.attendance;
  }

  private summariseInvitees(
    event: EventFixture,
    invitees: NonNullable<EventFixture['eventUsersData']>,
  ): InviteSummary {
    const { addressBookId } = this.clubs.getCurrentClub();
    // Guardians are also included when people were chosen by id, because peopleToCharge() can only
    // find a chosen guardian who is in the summary.
    const hasChosenPeople = this.targetUserAccountIds().length > 0;
    return this.eventUtils.checkInviteData(event, invitees, addressBookId, {
      withAges: event.eventType !== 'Fixture',
      // Parents also attend socials.
      showGuardians: event.eventType === 'Social' || hasChosenPeople,
    });
  }

  /** Leaves out guests from other teams if they can't be charged for the chosen products. */
  private leaveOutGuests(people: EventUser[], event: EventFixture): EventUser[] {
    const eventProductIds = new Set(event.stripeProductIds);
    // Every product has to be sold by the event. If only one isn't, the check of the guests below
    // applies. With no products at all, every() is true and nobody is left out.
    const areSoldByEvent = this.products().every(({ stripeProductId }) =>
      eventProductIds.has(stripeProductId),
    );
    // Everybody can be charged for the products that the event itself sells.
    if (event.eventType === 'Fixture' || areSoldByEvent) return people;

    // People whose contact is missing are kept, because the right to charge them can't be checked
    // here.
    const members = people.filter(({ contact }) => !contact || this.eventRights.canChargeAnyAmount(contact));
    this.reportLeftOut('guests', people.length - members.length);
    return members;
  }

  private leaveOutNonPlayers(members: EventUser[]): EventUser[] {
    const hasChosenPeople = this.targetUserAccountIds().length > 0;
    // Somebody who was chosen by id is charged even if they are marked as a non-player.
    if (hasChosenPeople) return members;

    // Only an explicit false leaves a person out. If the value is missing, they count as a player.
    const players = members.filter(({ player }) => player !== false);
    this.reportLeftOut('nonPlayers', members.length - players.length);
    return players;
  }

  private leaveOutPassHolders(members: EventUser[], passHolderIds: ReadonlySet<number>): EventUser[] {
    // This also applies to people who were chosen by id, unlike the check for non-players.
    const payers = members.filter(({ userAccountId }) => !passHolderIds.has(userAccountId));
    this.reportLeftOut('withPass', members.length - payers.length);
    return payers;
  }

  private async checkMemberships(rows: readonly FeeRow[]): Promise<void> {
    // The empty array makes flatMap drop people without a contact, so only real contacts are
    // passed on.
    const members = rows.flatMap(({ eventUser }) => eventUser.contact ?? []);
    const checkedMembers = await this.memberships.checkTeamListMemberships(members, {
      contactLabelIds: this.event()?.contactLabelIds,
    });
    // Replaces the whole map at once, so membersById is computed again once and not for each
    // person. For events other than matches the map stays empty.
    this.membershipChecks.set(
      new Map(
        checkedMembers.map(({ userAccountId, checkedMembership }) => [userAccountId, checkedMembership]),
      ),
    );
  }

  protected memberName({ contact }: EventUser): string {
    // The trim removes the space that remains if one of the names is missing. Without a contact
    // the result is an empty string.
    return `${contact?.firstName ?? ''} ${contact?.lastName ?? ''}`.trim();
  }

  protected priceTitle(price: Price): string {
    // Only concessions have this key, so the check tells the two kinds of price apart and lets
    // TypeScript narrow the type.
    if ('concession' in price) return price.concession.concessionType;
    return price.displayName || price.title;
  }

  /** Lets the manager choose another price for one person. */
  protected async editMatchFee(row: FeeRow): Promise<void> {
    const hasOtherProducts = this.products().length > 1;
    // With a single product there is nothing to switch to, so the first question is skipped.
    if (!hasOtherProducts) return this.setConcession(row);

    const choice = await this.alerts.ask('events.assignMatchFees.editFees', undefined, {
      product: 'events.assignMatchFees.changeProduct',
      concession: 'events.assignMatchFees.changeConcession',
    });
    // If the manager closes the question without an answer, neither branch runs and the price
    // stays.
    if (choice === 'product') {
      await this.changeProduct(row);
    }
    if (choice === 'concession') {
      await this.setConcession(row);
    }
  }

  private async changeProduct(row: FeeRow): Promise<void> {
    const currentProduct = this.productOf(row);
    const question = this.language.text('events.assignMatchFees.changeFor', {
      contact: this.memberName(row.eventUser),
    });
    // The comparison by reference works because productOf() returns an element of this same array,
    // not a copy.
    const options = this.products().map((product) => ({
      label: product.title,
      value: product,
      checked: product === currentProduct,
    }));
    const chosenProduct = await this.alerts.choose(question, undefined, options);
    if (chosenProduct) {
      // Sets the full price of the chosen product. A concession that the person had before is lost
      // and has to be chosen again.
      this.setPrice(row, chosenProduct);
    }
  }

  /** Finds the product whose full or reduced price the person pays. */
  private productOf(row: FeeRow): Product | undefined {
    const priceId = row.matchFeeProduct?.stripeProductId;
    // If product 10 has the concessions 11 and 12, a person with price 12 belongs to product 10.
    // Without a price, or with one that no product has, the first product is used.
    const hasPrice = (product: Product) =>
      [product, ...product.concessionaryProducts].some(({ stripeProductId }) => stripeProductId === priceId);
    const products = this.products();
    return products.find(hasPrice) ?? products[0];
  }

  private setPrice(changedRow: FeeRow, price: Price): void {
    const { userAccountId } = changedRow.eventUser;
    this.hasChanges.set(true);
    // Finds the row by the person's id, because loading prices replaces the row objects and
    // changedRow may be an older one. The new array and row also make the signal notify its
    // readers.
    this.selectedTeam.update((rows) =>
      rows?.map((row) =>
        row.eventUser.userAccountId === userAccountId ? { ...row, matchFeeProduct: price } : row,
      ),
    );
  }

  private async setConcession(row: FeeRow): Promise<void> {
    const product = this.productOf(row);
    if (!product?.concessionaryProducts.length) return this.explainMissingConcessions();

    // A timestamp of -1 marks a concession that hasn't been deleted. Deleted ones can't be chosen,
    // but productOf() still recognises them, so a person who has such a price keeps the right
    // product.
    const concessions = product.concessionaryProducts.filter(
      ({ deletedTimestamp }) => deletedTimestamp === -1,
    );
    // The full price comes first, so a concession can also be taken back.
    const prices: Price[] = [product, ...concessions];
    const question = this.language.text('events.assignMatchFees.setRate', {
      contact: this.memberName(row.eventUser),
    });
    const options = prices.map((price) => ({
      label: `${this.priceTitle(price)} ${this.money.format(price.cost, this.currency())}`,
      value: price,
    }));
    const chosenPrice = await this.sheets.choose(question, options);
    // Closing the sheet without a choice leaves the price as it is.
    if (chosenPrice) {
      this.setPrice(row, chosenPrice);
    }
  }

  private async explainMissingConcessions(): Promise<void> {
    const showsAdministrators = await this.alerts.confirm(
      `events.assignMatchFees.noConcessions.${this.event()?.eventType}`,
      undefined,
      'clubProducts.showMeAdmins',
      'clubProducts.cancel',
    );
    if (showsAdministrators) {
      await this.leaveTo('/app/contacts/contactAdmins');
    }
  }

  /** Opens the page on which the manager can enter who took part. */
  protected async showParticipants(): Promise<void> {
    const page = this.isMatch() ? '/app/events/details' : openEventPath;
    await this.leaveTo(`${page}/${this.eventFixtureId()}`);
  }

  /** Opens a page. All modals are closed first, because they would cover it. */
  private async leaveTo(path: string): Promise<void> {
    // This page closes first and the other modals after it. If one of them stays open, the app
    // doesn't navigate, because the new page would be hidden behind it.
    await this.close();
    const areAllClosed = await this.modals.dismissAll();
    if (areAllClosed) {
      await this.navigation.navigateForward(path);
    }
  }

  protected async remove({ eventUser }: FeeRow): Promise<void> {
    const explanation = this.language.text('events.assignMatchFees.removeExplain');
    const isSure = await this.alerts.confirm(
      'events.assignMatchFees.noFees',
      markup`<strong>${this.memberName(eventUser)}</strong><br/>${explanation}`,
      'events.assignMatchFees.remove',
    );
    if (!isSure) return;

    this.hasChanges.set(true);
    // Only takes the person off this list: they are missing in the total and in the request, but
    // stay invited to the event.
    this.selectedTeam.update((rows) =>
      rows?.filter((row) => row.eventUser.userAccountId !== eventUser.userAccountId),
    );
  }

  /** Says how many people don't have to pay, and why. */
  private reportLeftOut(reason: 'guests' | 'nonPlayers' | 'withPass', count: number): void {
    // The methods that leave people out call this even if they removed nobody, so a count of 0
    // shows nothing.
    if (count) {
      void this.toasts.presentToast(this.language.text(`events.assignMatchFees.${reason}`, { count }));
    }
  }

  /** Says that the people were charged, or who had already been charged another price. */
  private async reportCharges(rows: readonly FeeRow[], invoices: readonly Invoice[]): Promise<void> {
    const earlierCharges = this.describeEarlierCharges(rows, invoices);
    // One earlier charge is enough to replace the short confirmation with a message that stays
    // until it is answered.
    if (earlierCharges.length) {
      await this.showMessage('events.assignMatchFees.chargedBefore', earlierCharges.join('\n'));
      return;
    }
    void this.toasts.presentToast(
      this.isMatch() ? 'events.assignMatchFees.confirmed' : 'events.assignMatchFees.feesConfirmed',
    );
  }

  /**
   * Describes the invoices of people whom a colleague has already charged another price. Those invoices stay as they
   * are.
   */
  private describeEarlierCharges(rows: readonly FeeRow[], invoices: readonly Invoice[]): string[] {
    return rows.flatMap(({ eventUser, matchFeeProduct }) => {
      const memberId = eventUser.userAccountId;
      // One invoice can cover several people, so it may be found for more than one row.
      // shareOfInvoice() then takes only the part of this member.
      const memberInvoices = invoices.filter((invoice) =>
        coveredPeople(invoice).some(({ userAccountId }) => userAccountId === memberId),
      );
      if (!memberInvoices.length) return [];

      const totalFor = (charges: readonly Invoice[]) =>
        sumAmounts(charges.map((invoice) => shareOfInvoice(invoice, memberId)));
      // The chosen price is compared with the first instalments only, while the line for the
      // manager shows the member's share of all their invoices. With a chosen price of 1000 and
      // first instalments of 1000, nothing is reported. With 800, the person is listed. Somebody
      // with invoices but no price is listed too, because undefined equals no amount.
      const hasChosenPrice = totalFor(firstInstalments(memberInvoices)) === matchFeeProduct?.cost;
      if (hasChosenPrice) return [];

      const total = this.money.format(totalFor(memberInvoices), this.currency());
      return `${this.memberName(eventUser)}: ${total}`;
    });
  }

  /** Loads the prices again, because the club may have changed them since the page was opened. */
  private async reloadPrices(): Promise<void> {
    const productIds = this.products().map(({ stripeProductId }) => stripeProductId);
    // Without products there is nothing to look up, and the rows stay as they are.
    if (!productIds.length) return;

    const reloadedProducts = await this.productList.getStripeProduct(productIds, { forceReload: true });
    if (!reloadedProducts) return;

    // Full prices and concessions go into one list, because a row can hold either.
    const reloadedPrices = reloadedProducts.flatMap((product): Price[] => [
      product,
      ...product.concessionaryProducts,
    ]);
    const reloadedProduct = (product: Product) =>
      reloadedProducts.find(({ stripeProductId }) => stripeProductId === product.stripeProductId) ?? product;
    // Matches by stripeProductId, so a person with a concession gets the newer version of that
    // concession and not the full price. A price that isn't found is kept.
    const reloadedPrice = (price: Price | undefined) =>
      reloadedPrices.find(({ stripeProductId }) => stripeProductId === price?.stripeProductId) ?? price;
    // Both signals have to be updated: the products are what the manager can choose from, and the
    // rows are what is sent. With old rows, the next attempt would send the same price ids again.
    this.products.update((products) => products.map(reloadedProduct));
    this.selectedTeam.update((rows) =>
      rows?.map((row) => ({ ...row, matchFeeProduct: reloadedPrice(row.matchFeeProduct) })),
    );
  }

  private async showMessage(header: string, message: string): Promise<void> {
    await this.alerts.showMessage(header, message, 'events.assignMatchFees.ok');
  }
}

/** Returns the fee of each person whose price is known, as the server needs them. */
function feesToConfirm(rows: readonly FeeRow[]) {
  // With flatMap, an empty array drops a row and a plain object adds one entry. The request names
  // the price by its id and contains no amount.
  return rows.flatMap(({ eventUser, matchFeeProduct }) => {
    if (!matchFeeProduct) return [];
    return {
      userAccountId: eventUser.userAccountId,
      stripeInvoiceProductId: matchFeeProduct.currentStripeInvoiceProductId,
    };
  });
}
