/*
 * Shows either the club's own text or the translated default text, and below it a button that
 * leads to the contacts in both cases.
 */
import { Component, computed, inject, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { parseClubText } from '../data/club-text';

/** A card for members who aren't in any team yet. Clubs can write their own text for it. */
@Component({
  selector: 'app-no-teams-connected',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    <ion-card class="empty" [style]="clubText()?.style">
      @if (clubText(); as clubText) {
        <div [innerHTML]="clubText.markup | safe: 'html'"></div>
      } @else {
        <h2>{{ 'home.noTeamsConnected.title' | translate }}</h2>
        <p>{{ 'home.noTeamsConnected.text' | translate }}</p>
      }
      <ion-button (click)="contactManager()">
        {{ 'home.noTeamsConnected.contactManager' | translate }}
      </ion-button>
    </ion-card>
  `,
})
export class NoTeamsConnectedComponent {
  private readonly navigation = inject(NavController);

  readonly text = input('');
  /**
   * One parsed result provides both the markup and the style of the card. If parsing yields
   * nothing, the card has no style of its own and the template falls back to the default title and
   * text.
   */
  protected readonly clubText = computed(() => parseClubText(this.text()));

  /**
   * Navigates forward, so the page with this card stays in the history and people can go back to
   * it.
   */
  protected async contactManager(): Promise<void> {
    await this.navigation.navigateForward('/app/contacts/contactAdmins');
  }
}
