import { inject, Injectable } from '@angular/core';
import { told } from '@app/contacts/data/told';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { CheckInData, CheckInReportRow } from '@common/wire/check-in';

/** Tells the club that somebody is at the venue. */
@Injectable({ providedIn: 'root' })
export class CheckInService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);

  /** False when it was refused, which the person was told. */
  async doCheckIn(checkInData: CheckInData): Promise<CheckInReportRow | false> {
    const answer = await told(this.toasts, this.wss.request('kestroCheckIn', { checkInData }));
    return answer && answer.checkIn;
  }
}
