/*
 * Shows a card for each kind of fee and turns a tap on one of its buttons into a page, or into an
 * explanation of why the user can't continue. Taps on review and charge run through
 * reviewOrCharge, which collects the product types that the club sells and asks refusalReason
 * whether anything stands in the way. Charging then continues in chargeMembers, which pushes the
 * next page on the surrounding IonNav, while reviewing closes the modal and loads the fees. An
 * effect can start the same path without a tap when an input asks for a fee.
 */
import { Component, computed, effect, inject, input, resource, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { ProductType } from '@common/product-type';
import { usesMatchReports } from '@common/site-pages';
import type { Contact } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { MatchFeesService } from '../../products/data/match-fees.service';
import { productEditor } from '../../products/products.screens';
import {
  type EventPurpose,
  type FeeKind,
  type QuickLink,
  type QuickLinkRights,
  quickLinks,
  refusalReason,
} from '../data/quick-entries';
import { QuickLinksService } from '../data/quick-links.service';
import { TeamPaymentsService } from '../data/team-payments.service';
import { allocateFine, membershipPurchase, sellProducts } from '../invoices.screens';

/** The fees that are charged for an event. The purpose decides which events the user can choose from. */
const eventPurposes: Partial<Record<QuickLink['kind'], EventPurpose>> = {
  matchFee: 'matchFee',
  social: 'ticket',
  training: 'ticket',
};

/** Shortcuts for managers to charge members and to review payments. */
@Component({
  selector: 'app-payment-request',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'quickLinks.title' | translate" />
    <ion-content>
      @for (entry of entries; track entry.kind) {
        <section class="card">
          <span class="icon-holder"><ion-icon [name]="entry.icon" aria-hidden="true" /></span>
          <div>
            <h2>{{ 'quickLinks.' + entry.kind + '.name' | translate }}</h2>
            <p class="soft">{{ 'quickLinks.' + entry.kind + '.text' | translate }}</p>
          </div>
          <p class="buttons">
            @let name = 'quickLinks.' + entry.kind + '.name' | translate;
            @for (wish of actions; track wish) {
              @let text = 'quickLinks.' + (wish === 'review' ? wish : entry.kind + '.do') | translate;
              <ion-button
                size="small"
                fill="outline"
                [attr.aria-label]="text + ': ' + name"
                (click)="reviewOrCharge(entry, wish)"
                >{{ text }}</ion-button
              >
            }
            @if (entry.kind === 'memberships' && rights().canManagePayments) {
              <ion-button
                size="small"
                fill="outline"
                [attr.aria-label]="('chooseProduct.create' | translate) + ': ' + name"
                (click)="createMembership()"
                >{{ 'chooseProduct.create' | translate }}</ion-button
              >
            }
          </p>
        </section>
      }
      @if (offersMatchReports()) {
        <section class="card">
          <span class="icon-holder"><ion-icon name="newspaper-outline" aria-hidden="true" /></span>
          <div>
            <h2>{{ 'quickLinks.matchReport.name' | translate }}</h2>
            <p class="soft">{{ 'quickLinks.matchReport.text' | translate }}</p>
          </div>
          <p class="buttons">
            <ion-button size="small" fill="outline" (click)="writeReport()">{{
              'quickLinks.matchReport.do' | translate
            }}</ion-button>
          </p>
        </section>
      }
    </ion-content>
  `,
  styles: `
    .card {
      display: grid;
      grid-template-columns: auto minmax(0, 1fr);
      gap: var(--space-2) var(--space-3);
    }
    .icon-holder {
      display: grid;
      place-items: center;
      inline-size: 44px;
      block-size: 44px;
      border-radius: 50%;
      background: var(--first-tint);
      color: var(--first-text);
    }
    h2 {
      font: var(--text-name);
    }
    .buttons {
      grid-column: 2;
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
  `,
})
export class PaymentRequestComponent extends ModalScreen<void> {
  private readonly clubProducts = inject(ClubProductsService);
  private readonly matchFees = inject(MatchFeesService);
  private readonly language = inject(LanguageService);
  private readonly links = inject(QuickLinksService);
  private readonly modals = inject(ModalService);
  /**
   * This is null if the page isn't inside an IonNav. In that case writeReport and chargeMembers
   * return without doing anything, because they have nowhere to push a page.
   */
  private readonly stack = inject(IonNav, { optional: true });
  private readonly teamPayments = inject(TeamPaymentsService);

  /** If this is set, the page for selling products of this type opens at once. */
  readonly productTarget = input<ProductType>();
  /** If this is set, the page for charging this fee opens at once. */
  readonly feeToCharge = input<FeeKind>();

  protected readonly entries = quickLinks;
  protected readonly actions = ['review', 'charge'] as const;
  /**
   * With requireSync, currentClub must emit as soon as it is subscribed to, or toSignal throws. In
   * return the signal never starts as undefined, so the code below can read the club without a
   * check. The same holds for the user.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  protected readonly rights = inject(RightsService).rights;
  /** Returns the user's rights for charging members. Treasurers can do the same as managers, except at events. */
  private chargingRights(isAtEvent: boolean): QuickLinkRights {
    // For example, a user who has only canManagePayments gets isAdministrator true in both cases,
    // but isManager is true with isAtEvent false and false with isAtEvent true. A user with
    // isManager keeps it in both cases.
    const { clubAdmin, isManager, canManagePayments, canManageSectionPayments } = this.rights();
    const isTreasurer = canManagePayments || canManageSectionPayments;
    return {
      isAdministrator: clubAdmin || isTreasurer,
      isManager: isManager || (isTreasurer && !isAtEvent),
    };
  }
  /** Whether to offer match reports. If the club hasn't turned them on, only users who can do this see them. */
  protected readonly offersMatchReports = computed(
    () => usesMatchReports(this.club()) || this.rights().canSetUpClub,
  );

  /** Loads the products early, so that the first tap gets a quick answer. */
  private readonly products = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    // The loader doesn't run while the params are undefined, so nothing is requested without a
    // club. Only the effect in the constructor looks at this resource, to see whether it has a
    // value. reviewOrCharge asks the service itself.
    loader: () => this.clubProducts.getCurrentClubSeasonProducts(),
  });

  constructor() {
    super();
    // A plain variable is enough here, since no other code needs to react to it. It limits the
    // automatic opening to once for each instance, even if the products are reloaded or the inputs
    // change later.
    let hasOpenedFee = false;
    effect(() => {
      // Merchandise as the target takes precedence over feeToCharge and stands for the entry of
      // kind 'fixed', which chargeMembers sends to the page for selling products. With another
      // target, feeToCharge decides.
      const sellsMerchandise = this.productTarget() === ProductType.Merchandise;
      const requestedFee = sellsMerchandise ? 'fixed' : this.feeToCharge();
      // While the products are loading, hasValue returns false and the effect ends here. It has
      // read that signal, though, so it runs again when the products arrive.
      if (hasOpenedFee || !requestedFee || !this.products.hasValue()) return;

      // This is set before the asynchronous work starts, so a second run of the effect can't open
      // the page again in the meantime. It stays set even if no entry has the requested kind.
      hasOpenedFee = true;
      const entry = quickLinks.find(({ kind }) => kind === requestedFee);
      if (entry) {
        // Signals that reviewOrCharge reads before its first await would otherwise become
        // dependencies of this effect. The promise isn't awaited, because an effect runs
        // synchronously.
        untracked(() => void this.reviewOrCharge(entry, 'charge'));
      }
    });
  }

  protected async createMembership(): Promise<void> {
    // The reload has to wait for this promise, or it would run before the user could have saved a
    // new membership.
    await this.modals.open(productEditor, { productInput: 'membership' }, sidePanel);
    this.products.reload();
  }

  protected async writeReport(): Promise<void> {
    if (this.stack) {
      await this.links.writeReport(this.stack);
    }
  }

  protected async reviewOrCharge(entry: QuickLink, action: 'review' | 'charge'): Promise<void> {
    // Awaiting the service lets a tap work even if the resource above hasn't finished. Without a
    // list the tap has no effect. An empty list does go on, so that refusalReason can deal with a
    // club that has no products.
    const products = await this.clubProducts.getCurrentClubSeasonProducts();
    if (!products) return;

    // Match fees are looked up separately and added as a type of their own. For example, two
    // donations and one piece of merchandise give two types, and with match fees there are three.
    const soldTypes = new Set(products.map(({ stripeProductTypeId }) => stripeProductTypeId));
    const hasMatchFees = await this.matchFees.hasMatchFees();
    if (hasMatchFees) {
      soldTypes.add(ProductType.MatchFee);
    }
    // Only charging counts as being at an event. Charging for training finds the purpose 'ticket'
    // and gives true, while reviewing training or charging a fine gives false. This matters to
    // treasurers, who lose isManager when it is true.
    const isAtEvent = action === 'charge' && !!eventPurposes[entry.kind];
    const refusal = refusalReason(entry, action, soldTypes, this.chargingRights(isAtEvent));
    if (refusal) {
      const title = this.language.text(`quickLinks.${entry.kind}.wish.${action}`);
      // This can only be true for a review, and only if the club sells the type of this entry. It
      // goes to noAccess together with the reason.
      const canReviewOwnTeams = action === 'review' && soldTypes.has(entry.productType);
      // If noAccess reports a created product, charging goes on at once, and refusalReason isn't
      // asked a second time. After a refused review, nothing more happens.
      const hasCreatedProduct = await this.links.noAccess(refusal, title, canReviewOwnTeams);
      if (hasCreatedProduct && action === 'charge') {
        await this.chargeMembers(entry);
      }
    } else if (action === 'charge') {
      await this.chargeMembers(entry);
    } else {
      // Reviewing leaves this modal, so the fees are loaded after it has closed. Charging keeps
      // the modal open, because its pages are pushed inside it.
      await this.close();
      await this.teamPayments.loadFees(entry.kind);
    }
  }

  private async chargeMembers({ kind, productType }: QuickLink): Promise<void> {
    const { stack } = this;
    if (!stack) return;

    // The purpose is looked up first, so matchFee, social and training go to the choice of an
    // event. Kinds that no branch names, such as memberships, end up in assignMembership.
    const eventPurpose = eventPurposes[kind];
    if (eventPurpose) {
      await this.links.chooseEvent(stack, eventPurpose);
    } else if (kind === 'fine') {
      await stack.push(await allocateFine(), {});
    } else if (kind === 'fixed' || kind === 'donation') {
      // If the modal was opened for this product type, the user didn't come from the cards, so the
      // pushed page hides its back button. Without a target the comparison is false and the button
      // stays.
      const isFirstPage = this.productTarget() === productType;
      await stack.push(await sellProducts(), { productTypeId: productType, noBack: isFirstPage });
    } else {
      await this.assignMembership(stack, productType);
    }
  }

  /** Lets the user choose members, and then a membership or pass for them. */
  private async assignMembership(stack: IonNav, productType: ProductType): Promise<void> {
    // The page for choosing members gets this function as its callBack and hands over the chosen
    // members. The function keeps the stack and the product type, so the next page lands on the
    // same IonNav.
    const chooseMembership = async (members: Contact[]) => {
      // The members must be stored before the next page is pushed, because the inputs of that page
      // don't contain them.
      this.clubProducts.setSelectedUsers(members);
      await stack.push(await membershipPurchase(), {
        multiSelect: true,
        adminView: true,
        onlyShowProductTypeId: productType,
        targetUserAccountId: this.user().userAccountId,
        // Closes the whole modal, including the pages pushed inside it, instead of going back by
        // one page.
        callBack: () => void this.close(),
      });
    };
    const inputs = { productTypeId: productType, callBack: chooseMembership };
    // The import runs only when the user gets this far, so this page doesn't load the chat screens
    // up front.
    const { chooseProductMembers } = await import('@app/chats/chats.screens');
    await stack.push(await chooseProductMembers(), inputs);
  }
}
