import { inject, Service } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { PopoverController } from '@ionic/angular/popover-controller';

/** Counts how often partners' adverts in the app are seen and opened. */
@Service()
export class InAppAdvertService {
  private readonly analytics = inject(AnalyticsService);
  private readonly popovers = inject(PopoverController);

  recordView(advert: string): void {
    this.analytics.emitEvent('inappadvertView', 'view', advert);
  }

  recordClick(advert: string): void {
    this.analytics.emitEvent('inappadvertClick', 'click', advert);
  }

  /** Explains in a popover why the advert is shown. */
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
