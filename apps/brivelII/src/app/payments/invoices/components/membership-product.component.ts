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

const SHORT_DESCRIPTION_LENGTH = 80;
const noTeamIds: number[] = [];

/** The teams that a buyer has selected, and whether the selection is valid. */
export interface TeamChoice {
  selectedTeamIds: number[];
  disableButtonInfo: boolean;
}

/**
 * A card with one price of a product, and with the teams that buyers can join. As a modal, it asks for the teams, and
 * returns the product with the selected ones.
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
  /** Whether buyers first choose their teams on another page. The card then has a button that leads there. */
  readonly selectNotBuy = input(false, { transform: booleanAttribute });
  readonly inModal = input<boolean>();
  readonly alreadyShowingDescription = input(false, { transform: booleanAttribute });
  readonly previewFromProducts = input(false, { transform: booleanAttribute });
  /** The teams to choose from. */
  readonly joinLabelOptions = input<ContactLabel[]>();
  readonly inProgress = input(false);
  /** The membership that the person already has, or still has to pay for. */
  readonly existingMembership = input<InvoicedMembership>();

  /** Whether the amount due can be paid in the app. */
  protected readonly canPayDueInApp = computed(() => {
    const dueInvoice = this.existingMembership()?.dueInvoice;
    return !!dueInvoice && isPayableInApp(dueInvoice, this.currentClub());
  });

  /** The amount to pay. It can differ from the current price, because the price has changed or a part has been paid. */
  protected readonly amountToPay = computed(() => {
    const dueInvoice = this.existingMembership()?.dueInvoice;
    return dueInvoice ? amountDue(dueInvoice) : this.product().cost;
  });

  readonly payNow = output<MembershipOption>();
  readonly setMembership = output<MembershipOption>();
  /** Emits when the buyer wants to choose their teams. */
  readonly chooseTeam = output();
  readonly updateSelectedTeamIds = output<TeamChoice>();

  protected readonly choiceRule = computed(() =>
    teamChoiceRule(this.product().displayOptions, this.joinLabelOptions()?.length),
  );
  protected readonly needsExactTeamCount = computed(() => {
    const { minJoinTeams, maxJoinTeams } = this.choiceRule();
    return maxJoinTeams > 0 && minJoinTeams === maxJoinTeams;
  });
  /** The ids of the selected teams. They are only reset when the product's own selection changes. */
  private readonly selectedTeamIds = linkedSignal(
    computed(() => this.product().selectedContactLabelIds ?? noTeamIds),
  );
  protected readonly selectedTeams = computed(() => {
    const selectedIds = this.selectedTeamIds();
    const teams = this.joinLabelOptions() ?? [];
    return teams.filter(({ contactLabelId }) => selectedIds.includes(contactLabelId));
  });
  protected readonly isValidSelection = computed(() =>
    isAllowedTeamCount(this.selectedTeams().length, this.choiceRule()),
  );
  protected readonly hasMaximumTeams = computed(() => {
    const { maxJoinTeams } = this.choiceRule();
    return maxJoinTeams > 0 && this.selectedTeams().length >= maxJoinTeams;
  });
  protected readonly optionName = computed(() => {
    const { displayName, concession, title } = this.product();
    return displayName || concession?.concessionType || title;
  });
  protected readonly readFullDescription = signal(false);
  protected readonly shownDescription = computed(() => {
    const { description = '' } = this.product();
    const isShortened = description.length > SHORT_DESCRIPTION_LENGTH && !this.readFullDescription();
    const text = isShortened
      ? `${description.slice(0, SHORT_DESCRIPTION_LENGTH)}... `
      : linkText(description);
    return { text, isShortened };
  });

  protected isSelected({ contactLabelId }: ContactLabel): boolean {
    return this.selectedTeams().some((label) => label.contactLabelId === contactLabelId);
  }

  protected checkboxChange(team: ContactLabel, isChecked: boolean): void {
    const otherTeams = this.selectedTeams().filter(
      ({ contactLabelId }) => contactLabelId !== team.contactLabelId,
    );
    let newSelection = otherTeams;
    if (isChecked) {
      newSelection = this.choiceRule().selectMultiple ? [...otherTeams, team] : [team];
    }
    this.selectedTeamIds.set(newSelection.map(({ contactLabelId }) => contactLabelId));
    this.updateSelectedTeamIds.emit({
      selectedTeamIds: joinedTeamIds(this.selectedTeams(), this.choiceRule()),
      disableButtonInfo: !this.isValidSelection(),
    });
  }

  protected async buyOption(): Promise<void> {
    const product = { ...this.product() };
    const teamIds = this.getTeamIdsToJoin();
    if (teamIds.length) {
      product.selectedContactLabelIds = teamIds;
    }
    if (this.inModal()) {
      await this.close(product);
    } else {
      this.payNow.emit(product);
    }
  }

  /** Returns the only team of the product, or the teams that the buyer has selected. */
  private getTeamIdsToJoin(): number[] {
    const { boughtContactLabelIds } = this.product();
    const hasOnlyOneTeam = boughtContactLabelIds.length === 1;
    if (!hasOnlyOneTeam) return joinedTeamIds(this.selectedTeams(), this.choiceRule());

    const [onlyTeamId] = boughtContactLabelIds;
    const onlyTeam = this.contactLabels().filter(({ contactLabelId }) => contactLabelId === onlyTeamId);
    const teamIds = joinedTeamIds(onlyTeam, this.choiceRule());
    return teamIds.length ? teamIds : boughtContactLabelIds;
  }
}
