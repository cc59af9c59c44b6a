import { answering } from './store-messages';

const answer = answering((message) => postMessage(message));
onmessage = ({ data }) => answer(data);
