import { NgTemplateOutlet } from '@angular/common';
import { booleanAttribute, Component, input } from '@angular/core';
import { RouterLink } from '@angular/router';
import { TranslatePipe } from '@ngx-translate/core';
import { FeatureBadgesComponent } from './feature-badges.component';

/**
 * A card for a tool. Its icon is a child element. A click opens the page with the address `route`. Without a `route`,
 * listen to the card's `click` event:
 *
 *     <app-feature-card clickable heading="manageClub.roles" desc="manageClub.rolesMore" route="/app/manage/roles">
 *       <ion-icon name="people-outline" />
 *     </app-feature-card>
 */
@Component({
  selector: 'app-feature-card',
  imports: [FeatureBadgesComponent, NgTemplateOutlet, RouterLink, TranslatePipe],
  templateUrl: './feature-card.component.html',
  styleUrl: './feature-card.component.css',
})
export class FeatureCardComponent {
  /** A text or a translation key. */
  readonly heading = input('');
  readonly desc = input('');
  readonly img = input('');
  readonly route = input<string>();
  readonly clickable = input(false, { transform: booleanAttribute });
  /** True if the card's page is already open beside the list of cards. */
  readonly isPageOpen = input(false);
  readonly desktopOnly = input(false);
  /** The card shows the badges "updated" and "new" until these times. */
  readonly updated = input(0);
  readonly new = input(0);
}
