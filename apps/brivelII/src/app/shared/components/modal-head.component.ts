import {
  afterNextRender,
  booleanAttribute,
  Component,
  ElementRef,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { TranslatePipe } from '@ngx-translate/core';
import { goBackOrDismiss } from '../data/modal-leaving';

/**
 * The header of a modal, with its title and a button to close the modal. Child elements appear as further buttons.
 */
@Component({
  selector: 'app-modal-head',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        @if (showBackButton() ?? hasPreviousPage()) {
          <ion-buttons slot="start">
            <ion-button fill="clear" [attr.aria-label]="'Back' | translate" (click)="goBack()">
              <ion-icon slot="icon-only" name="chevron-back" />
            </ion-button>
          </ion-buttons>
        } @else if (showCancelButton()) {
          <ion-buttons slot="start">
            <ion-button fill="clear" (click)="requestClose()">{{ 'Cancel' | translate }}</ion-button>
          </ion-buttons>
        }
        <ng-content />
        <ion-title>
          @if (title(); as title) {
            <h1
              class="clip"
              [class.beside]="showCancelButton()"
              [class.long]="title.length > (showCancelButton() ? 12 : 22)"
            >
              {{ title }}
            </h1>
          }
          <ng-content select="h1" />
        </ion-title>
        @if (modal && !showCancelButton() && !hideCloseButton()) {
          <ion-buttons slot="end">
            <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="requestClose()">
              <ion-icon slot="icon-only" name="close" />
            </ion-button>
          </ion-buttons>
        }
      </ion-toolbar>
      <ng-content select="ion-toolbar" />
    </ion-header>
  `,
  styles: `
    @media (width < 568px) {
      .long {
        display: -webkit-box;
        -webkit-box-orient: vertical;
        -webkit-line-clamp: 2;
        font: var(--kit-title);
        white-space: normal;
      }
    }
    /* With large letters, the title needs two lines, because there are buttons on both sides. */
    @media (width < 18em) {
      .beside {
        font: var(--kit-title);
        font-size: min(1.25rem, 22px);
        line-height: 1.1;
      }
    }
  `,
})
export class ModalHeadComponent {
  protected readonly modal = inject(IonModalToken, { optional: true });

  /** A title without formatting. For a formatted title, use a child element `h1` instead. */
  readonly title = input('');
  /** By default, there is a back button if the page was opened on top of another page in the same modal. */
  readonly showBackButton = input<boolean>();
  readonly backClicked = output();
  /** Shows "Cancel" on the left instead of the cross on the right, for modals that also have a "Done" button. */
  readonly showCancelButton = input(false, { transform: booleanAttribute });
  readonly hideCloseButton = input(false, { transform: booleanAttribute });

  protected readonly hasPreviousPage = signal(false);

  constructor() {
    const { nativeElement: header } = inject<ElementRef<HTMLElement>>(ElementRef);
    afterNextRender(() => {
      const page = header.closest('ion-nav > *');
      const isOnAnotherPage = !!page?.previousElementSibling;
      this.hasPreviousPage.set(!!this.modal && isOnAnotherPage);
    });
  }

  protected goBack(): void {
    if (this.showBackButton()) {
      this.backClicked.emit();
    } else if (this.modal) {
      void goBackOrDismiss(this.modal);
    }
  }

  /** Closes the modal in the same way as a tap beside it. So the screen can first ask about unsaved changes. */
  protected requestClose(): void {
    void this.modal?.dismiss(undefined, 'backdrop');
  }
}
