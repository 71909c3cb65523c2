import './styles/tokens.css';
import './styles/base.css';
import './styles/components.css';
import './styles/layout.css';
import './styles/fleet.css';

import { createRoot } from 'react-dom/client';

import { App } from './app/app';

createRoot(document.getElementById('root')!).render(<App />);
