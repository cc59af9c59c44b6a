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

/** The top of a modal: its title, the buttons that stand inside, and the way out, which asks `mayLeave()` first. */
@Component({
  selector: 'app-modal-head',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        @if (hasBack() ?? isPushed()) {
          <ion-buttons slot="start">
            <ion-button fill="clear" [attr.aria-label]="'Back' | translate" (click)="goBack()">
              <ion-icon slot="icon-only" name="chevron-back" />
            </ion-button>
          </ion-buttons>
        } @else if (cancels()) {
          <ion-buttons slot="start">
            <ion-button fill="clear" (click)="leave()">{{ 'Cancel' | translate }}</ion-button>
          </ion-buttons>
        }
        <ng-content />
        <ion-title>
          @if (title(); as title) {
            <h1 class="clip" [class.beside]="cancels()" [class.long]="title.length > (cancels() ? 12 : 22)">
              {{ title }}
            </h1>
          }
          <ng-content select="h1" />
        </ion-title>
        @if (overlay && !cancels() && !stays()) {
          <ion-buttons slot="end">
            <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="leave()">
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
    /* Two words stand beside it: with large letters it has two lines of the bar. */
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
  protected readonly overlay = inject(IonModalToken, { optional: true });

  /** An `h1` inside takes its place. */
  readonly title = input('');
  /** Whether the screen has a step before this one. Where nobody says it, a page that lies on others leads to them. */
  readonly hasBack = input<boolean>();
  readonly back = output();
  /** Beside a "Done" on top the way out is "Cancel". */
  readonly cancels = input(false, { transform: booleanAttribute });

  /** Nobody gets around it. */
  readonly stays = input(false, { transform: booleanAttribute });

  protected readonly isPushed = signal(false);

  constructor() {
    const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
    afterNextRender(() =>
      this.isPushed.set(!!this.overlay && !!nativeElement.closest('ion-nav > *')?.previousElementSibling),
    );
  }

  protected goBack(): void {
    if (this.hasBack()) {
      this.back.emit();
    } else if (this.overlay) {
      void goBackOrDismiss(this.overlay);
    }
  }

  // As a tap beside it: then the screen is asked.
  protected leave(): void {
    void this.overlay?.dismiss(undefined, 'backdrop');
  }
}
