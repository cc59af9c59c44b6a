import { answering } from './answering';

const answer = answering((message) => postMessage(message));
onmessage = ({ data }) => answer(data);
