import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';

/** A placeholder for a post while it loads. */
@Component({
  selector: 'app-skeleton-card',
  imports: [ionic],
  template: `
    <ion-card aria-busy="true">
      <div class="head">
        <span class="avatar bone"></span>
        <div>
          <ion-skeleton-text style="inline-size: 60%" />
          <ion-skeleton-text style="inline-size: 35%" />
        </div>
      </div>
      <ion-skeleton-text class="picture" />
      <ion-skeleton-text />
      <ion-skeleton-text />
      <ion-skeleton-text style="inline-size: 70%" />
    </ion-card>
  `,
  styles: `
    .head {
      display: grid;
      grid-template-columns: auto 1fr;
      align-items: center;
      gap: var(--space-3);
    }
    .avatar {
      block-size: 44px;
      border-radius: 50%;
    }
    .picture {
      block-size: auto;
      aspect-ratio: 16 / 9;
      margin-block: var(--space-3);
      border-radius: var(--radius-control);
    }
  `,
})
export class SkeletonCardComponent {}
