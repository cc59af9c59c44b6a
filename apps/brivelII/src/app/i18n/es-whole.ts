import refusals from '../session/i18n/refusals-es.json';
import es from './es';

/** All Spanish texts, with translations for the messages of the server. The server sends them only in English. */
export default [...es, refusals];
