import { NgTemplateOutlet } from '@angular/common';
import {
  booleanAttribute,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { linkText } from '@app/shared/data/link-text';
import { ThrottleClickDirective } from '@app/shared/directives/throttle-click.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { PaymentStringPipe } from '@app/shared/pipes/payment-string.pipe';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { amountDue, isPayableInApp } from '@common/invoices';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import type { InvoicedMembership } from '../data/buy-product.service';
import { isAllowedTeamCount, joinedTeamIds, teamChoiceRule } from '../data/join-choice';
import type { MembershipOption } from '../data/membership-options';

const SHORT = 80;
const none: number[] = [];

/** The teams that a buyer has selected, and whether the selection is valid. */
export interface TeamChoice {
  selectedTeamIds: number[];
  disableButtonInfo: boolean;
}

/**
 * One price of a product, with the teams that a buyer joins. As a modal, it only asks for the teams, and closes with
 * them.
 */
@Component({
  selector: 'app-membership-product-option',
  imports: [
    ionic,
    ModalHeadComponent,
    NgTemplateOutlet,
    ContactLabelIconComponent,
    MoneyPipe,
    PaymentStringPipe,
    SafePipe,
    ThrottleClickDirective,
    TranslatePipe,
  ],
  templateUrl: './membership-product.component.html',
  styleUrl: './membership-product.component.css',
  host: { '[class.card]': '!inModal()' },
})
export class MembershipProductComponent extends ModalScreen<MembershipOption> {
  protected readonly rights = inject(RightsService).rights;

  readonly product = input.required<MembershipOption>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input<ContactLabel[]>([]);
  readonly adminView = input(false, { transform: booleanAttribute });
  /** The teams are chosen first, on a page of their own. */
  readonly selectNotBuy = input(false, { transform: booleanAttribute });
  readonly inModal = input<boolean>();
  readonly alreadyShowingDescription = input(false, { transform: booleanAttribute });
  readonly previewFromProducts = input(false, { transform: booleanAttribute });
  /** The teams to choose from. */
  readonly joinLabelOptions = input<ContactLabel[]>();
  readonly inProgress = input(false);
  /** The membership that the person already has, or still has to pay for. */
  readonly held = input<InvoicedMembership>();

  /** Whether the amount due can be paid in the app. */
  protected readonly isDueHere = computed(() => {
    const due = this.held()?.dueInvoice;
    return !!due && isPayableInApp(due, this.currentClub());
  });

  /** The amount due. It can differ from the current price, because the price has changed or a part has been paid. */
  protected readonly price = computed(() => {
    const due = this.held()?.dueInvoice;
    return due ? amountDue(due) : this.product().cost;
  });

  readonly payNow = output<MembershipOption>();
  readonly setMembership = output<MembershipOption>();
  /** Emitted when the teams have to be chosen first. */
  readonly chooseTeam = output();
  readonly updateSelectedTeamIds = output<TeamChoice>();

  protected readonly rule = computed(() =>
    teamChoiceRule(this.product().displayOptions, this.joinLabelOptions()?.length),
  );
  protected readonly isExact = computed(() => {
    const { minJoinTeams, maxJoinTeams } = this.rule();
    return maxJoinTeams > 0 && minJoinTeams === maxJoinTeams;
  });
  /** The selected teams. They only reset when the product's own selection changes. */
  private readonly chosenIds = linkedSignal(computed(() => this.product().selectedContactLabelIds ?? none));
  protected readonly chosen = computed(
    () => this.joinLabelOptions()?.filter((label) => this.chosenIds().includes(label.contactLabelId)) ?? [],
  );
  protected readonly keepsRule = computed(() => isAllowedTeamCount(this.chosen().length, this.rule()));
  protected readonly isFull = computed(() => {
    const { maxJoinTeams } = this.rule();
    return maxJoinTeams > 0 && this.chosen().length >= maxJoinTeams;
  });
  protected readonly name = computed(() => {
    const { displayName, concession, title } = this.product();
    return displayName || concession?.concessionType || title;
  });
  protected readonly readFullDescription = signal(false);
  protected readonly description = computed(() => {
    const { description = '' } = this.product();
    const isLong = description.length > SHORT && !this.readFullDescription();
    return { text: isLong ? `${description.slice(0, SHORT)}... ` : linkText(description), isLong };
  });

  protected isChosen({ contactLabelId }: ContactLabel): boolean {
    return this.chosen().some((label) => label.contactLabelId === contactLabelId);
  }

  protected checkboxChange(label: ContactLabel, isChosen: boolean): void {
    const others = this.chosen().filter(({ contactLabelId }) => contactLabelId !== label.contactLabelId);
    const kept = this.rule().selectMultiple ? others : isChosen ? [] : others;
    this.chosenIds.set((isChosen ? [...kept, label] : kept).map(({ contactLabelId }) => contactLabelId));
    this.updateSelectedTeamIds.emit({
      selectedTeamIds: joinedTeamIds(this.chosen(), this.rule()),
      disableButtonInfo: !this.keepsRule(),
    });
  }

  protected async buy(): Promise<void> {
    const bought = this.product().boughtContactLabelIds;
    const only =
      bought.length === 1
        ? this.contactLabels().filter(({ contactLabelId }) => contactLabelId === bought[0])
        : this.chosen();
    const ids = joinedTeamIds(only, this.rule());
    const selectedContactLabelIds = ids.length || bought.length !== 1 ? ids : bought;
    const product = {
      ...this.product(),
      ...(selectedContactLabelIds.length && { selectedContactLabelIds }),
    };
    if (this.inModal()) {
      await this.close(product);
    } else {
      this.payNow.emit(product);
    }
  }
}
