import { inject, Injectable } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { PopoverController } from '@ionic/angular/popover-controller';

/** What people do with what a partner of the product offers them within the app. */
@Injectable({ providedIn: 'root' })
export class InAppAdvertService {
  private readonly analytics = inject(AnalyticsService);
  private readonly popovers = inject(PopoverController);

  recordView(advert: string): void {
    this.analytics.emitEvent('inappadvertView', 'view', advert);
  }

  recordClick(advert: string): void {
    this.analytics.emitEvent('inappadvertClick', 'click', advert);
  }

  /** Explains why it is there, beside what was tapped. */
  async partnerPromo(event: Event): Promise<void> {
    const { ExplainPartnerPromoComponent } = await import('../components/explain-partner-promo.component');
    const popover = await this.popovers.create({
      component: ExplainPartnerPromoComponent,
      cssClass: 'explainPartnerPromo',
      event,
    });
    await popover.present();
  }
}
