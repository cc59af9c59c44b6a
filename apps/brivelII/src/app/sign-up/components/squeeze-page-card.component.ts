/*
 * Looks up an offer by the reference that the parent passes in, and renders its image, title and
 * text, the last two as translation keys. If the lookup finds nothing, the card is left out
 * entirely.
 */
import { Component, computed, inject, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { SqueezePageService } from '../data/squeeze-page.service';

/** Shows the offer of the campaign whose link the person has followed. */
@Component({
  selector: 'app-squeeze-page-card',
  imports: [TranslatePipe],
  template: `
    @if (sqpType(); as type) {
      <div class="card">
        <img [src]="type.img" alt="" />
        <h2>{{ type.title | translate }}</h2>
        <p>{{ type.actionText | translate }}</p>
      </div>
    }
  `,
  styleUrl: './promotion-card.css',
})
export class SqueezePageCardComponent {
  private readonly squeezePages = inject(SqueezePageService);

  readonly sqpTypeRef = input('');

  /**
   * Runs again when the reference changes, or when a signal that `getSqpType` reads does.
   */
  protected readonly sqpType = computed(() => this.squeezePages.getSqpType(this.sqpTypeRef()));
}
