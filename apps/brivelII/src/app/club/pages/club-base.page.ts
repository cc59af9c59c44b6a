import { Component, ElementRef, inject } from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { IonContent, IonHeader, IonTitle, IonToolbar, type ViewDidEnter } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubStackComponent } from '../components/club-stack.component';

/** The tab of the club. On a wide window its page stands beside the dashboard instead. */
@Component({
  selector: 'app-club',
  imports: [ClubStackComponent, IonContent, IonHeader, IonTitle, IonToolbar, TranslatePipe],
  template: `
    @if (isMobile) {
      <app-club-stack />
    } @else {
      <ion-header>
        <ion-toolbar>
          <ion-title>
            <h1>{{ 'tabs.club' | translate }}</h1>
          </ion-title>
        </ion-toolbar>
      </ion-header>
      <ion-content />
    }
  `,
})
export class ClubBasePage implements ViewDidEnter {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);

  /** Chosen once, like the tabs around the page. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;

  ionViewDidEnter(): void {
    const header = this.element.nativeElement.querySelector('app-mobile-header-search');
    header?.dispatchEvent(new Event('didEnter'));
  }
}
