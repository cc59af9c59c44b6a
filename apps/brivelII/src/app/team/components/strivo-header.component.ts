import { Component, ElementRef, inject, input, signal } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';

const OPENING_ANIMATION_MS = 300;

/** The header of a page in the fitness league, with a button to go back and one to close the league. */
@Component({
  selector: 'app-strivo-header',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-toolbar>
      @if (showBack()) {
        <ion-buttons slot="start">
          <ion-button fill="clear" [attr.aria-label]="'Back' | translate" (click)="stack?.pop()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
      }
      <ion-title>
        <h1 class="clip">{{ heading() }}</h1>
      </ion-title>
      <ion-buttons slot="end">
        <ng-content />
        <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="closeModal()">
          <ion-icon slot="icon-only" name="close" />
        </ion-button>
      </ion-buttons>
    </ion-toolbar>
  `,
})
export class StrivoHeaderComponent {
  protected readonly stack = inject(IonNav, { optional: true });
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef);

  readonly heading = input('');

  protected readonly showBack = signal(false);

  constructor() {
    // Only after the opening animation, the stack knows whether there is a previous page.
    setTimeout(() => void this.updateBackButton(), OPENING_ANIMATION_MS);
  }

  private async updateBackButton(): Promise<void> {
    const canGoBack = await this.stack?.canGoBack();
    this.showBack.set(!!canGoBack);
  }

  protected async closeModal(): Promise<void> {
    const modal = this.host.nativeElement.closest('ion-modal');
    await modal?.dismiss();
  }
}
