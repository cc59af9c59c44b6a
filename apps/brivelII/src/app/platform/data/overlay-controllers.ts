// Alerts, toasts and spinners appear only after home or the welcome page. So their code is downloaded after these pages.
export { AlertController } from '@ionic/angular/alert-controller';
export { LoadingController } from '@ionic/angular/loading-controller';
export { ToastController } from '@ionic/angular/toast-controller';
