import { Injectable } from '@angular/core';
import { ToastService } from './toast.service';

/** Its short toasts stand where the window has room for them, not always on top. */
@Injectable({ providedIn: 'root' })
export class LibToastService extends ToastService {
  override presentToast(message: string, header?: string): Promise<void> {
    return this.present(message, header, this.position());
  }
}
