import refusals from '../session/i18n/refusals-es.json';
import es from './es';

/** With what the server says, which speaks English only. */
export default [...es, refusals];
