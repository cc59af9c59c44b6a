import { Component, ElementRef, inject } from '@angular/core';
import type { ViewDidEnter } from '@ionic/angular';
import { ClubStackComponent } from '../components/club-stack.component';

/** The tab with the club's page. Wide screens also show this page beside the dashboard. */
@Component({
  selector: 'app-club',
  imports: [ClubStackComponent],
  template: '<app-club-stack />',
})
export class ClubBasePage implements ViewDidEnter {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);

  ionViewDidEnter(): void {
    const header = this.element.nativeElement.querySelector('app-mobile-header-search');
    header?.dispatchEvent(new Event('didEnter'));
  }
}
