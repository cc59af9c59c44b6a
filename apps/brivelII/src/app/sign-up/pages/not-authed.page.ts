import { Component, inject } from '@angular/core';
import { WidgetTypeService } from '@app/platform/data/widget-type.service';
import { loginFormParams } from '@app/session/data/signed-out-page';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** Shown in a calendar on another website if the person isn't signed in. */
@Component({
  selector: 'app-not-authed',
  imports: [ionic, TranslatePipe],
  templateUrl: './not-authed.page.html',
  styleUrl: './not-authed.page.css',
})
export class NotAuthedPage {
  private readonly navigation = inject(NavController);

  private readonly calendarAddress = inject(WidgetTypeService).address;
  protected readonly isEmbedded = !!this.calendarAddress || window.top !== window.self;

  /** Opens the calendar again. The error may be temporary, for example because there was no connection. */
  protected reopenCalendar(): void {
    if (this.calendarAddress) {
      location.assign(this.calendarAddress);
    } else {
      history.back();
    }
  }

  protected async logIn(): Promise<void> {
    await this.navigation.navigateRoot('/welcome', loginFormParams);
  }
}
