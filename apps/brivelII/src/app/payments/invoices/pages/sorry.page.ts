/*
 * Shows a refusal with texts that are looked up by its reason, and offers buttons that suit the
 * case. If the refusal names a product, the only button closes the modal with 'product', which
 * tells the opener that the user wants to create it. Otherwise the buttons lead to other pages,
 * and these all go through openPage, which clears the modals away before it navigates.
 */
import { Component, computed, inject, input } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { explanationKey, type RefusalDetails } from '../data/refusals';

/** Explains why something isn't possible, and what the user can do instead. */
@Component({
  selector: 'app-sorry-page',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="refused().title | translate" />
    <div class="empty">
      <ion-icon name="pricetag-outline" aria-hidden="true" />
      <h2>{{ 'sorry.' + reason() + '.title' | translate }}</h2>
      <p>{{ 'sorry.' + reason() + '.text' | translate }}</p>
      @if (refused().product) {
        <ion-button (click)="close('product')">{{
          'sorry.create.' + refused().product | translate
        }}</ion-button>
      } @else {
        @if (reason() === 'review') {
          <ion-button (click)="openPage('/app/teamPayments')">{{
            'sorry.teamPayments' | translate
          }}</ion-button>
        }
        <ion-button [fill]="reason() === 'review' ? 'outline' : undefined" (click)="messageAdmin()">{{
          'sorry.requestAccess' | translate
        }}</ion-button>
        @if (!isTreasurer()) {
          <ion-button fill="outline" (click)="create()">{{ 'sorry.createClub' | translate }}</ion-button>
        }
      }
    </div>
  `,
  styles: `
    .empty {
      display: grid;
      justify-items: center;
      gap: var(--space-3);
      padding: var(--space-5) var(--space-5) calc(var(--ion-safe-area-bottom, 0px) + var(--space-6));
      text-align: center;
    }
    ion-icon {
      font-size: 48px;
      color: var(--first-text);
    }
    h2 {
      font: var(--kit-title);
    }
  `,
})
export class SorryPageComponent extends ModalScreen<'product'> {
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly rights = inject(RightsService).rights;

  readonly refused = input.required<RefusalDetails>();

  /**
   * The key depends on the refusal and on whether the user is a manager, so the same refusal can
   * be explained in different ways. It selects the title and text, and the key 'review' also adds
   * the button for team payments.
   */
  protected readonly reason = computed(() => explanationKey(this.refused(), this.rights().isManager));

  /** Treasurers already run a club, so they don't need one to try everything. */
  protected readonly isTreasurer = computed(() => {
    // Either right is enough, so a user who manages the payments of just a section isn't offered a
    // new club either.
    const { canManagePayments, canManageSectionPayments } = this.rights();
    return canManagePayments || canManageSectionPayments;
  });

  /** Lets the user create their own club, where they can try everything. */
  protected async create(): Promise<void> {
    await this.openPage('/welcome/create');
  }

  protected async messageAdmin(): Promise<void> {
    await this.openPage('/app/contacts/contactAdmins');
  }

  /** Opens a page. All modals are closed first, because they would cover it. */
  protected async openPage(url: string): Promise<void> {
    // Closes this modal without a result, so the opener doesn't mistake leaving for the wish to
    // create a product. The modals below it follow in the next step.
    await this.close();
    const areAllClosed = await this.modals.dismissAll();
    // If a modal stays open, the user remains where they are, since the new page would be hidden
    // behind it.
    if (areAllClosed) {
      await this.navigation.navigateForward(url);
    }
  }
}
