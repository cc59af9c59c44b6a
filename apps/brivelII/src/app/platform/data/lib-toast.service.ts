import { Service } from '@angular/core';
import { ToastService } from './toast.service';

/** Shows short toasts at the top on a phone, and at the bottom on a wide screen. */
@Service()
export class LibToastService extends ToastService {
  override presentToast(message: string, header?: string): Promise<void> {
    return this.present(message, header, this.position());
  }
}
