// The cash forecast as a view of its own.
import { html } from '../../../frame/browser/draw.ts';
import { mountView, registerView } from '../../../frame/browser/view.ts';
import { loadCashFlowForecast } from './forecast-screen.ts';

mountView('cash-flow-forecast', { body: html`<div class="stack" id="cashFlowForecastBody"></div>` });
registerView('cash-flow-forecast', {
  onShow: () => loadCashFlowForecast(document.getElementById('cashFlowForecastBody')!),
});
