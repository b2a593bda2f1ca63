import { fillFromAddress } from './address-content.ts';

const { serverError } = fillFromAddress(['detail', 'serverError']);
document.getElementById('serverErrorBox')!.classList.toggle('hidden', serverError === '');

const serverAddress = new URLSearchParams(location.hash.slice(1)).get('address') ?? '';
document.getElementById('tryAgain')!.onclick = () => location.assign(serverAddress);
document.getElementById('reload')!.onclick = () => location.reload();
