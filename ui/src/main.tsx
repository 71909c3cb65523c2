import './style.css'; // first, so that the parts can differ from it

import { render } from 'preact';

import { App } from './app';

render(<App />, document.body);
