/** Draws a chart with the page's chart library, on the page or as a picture for documents. */
import { makeid } from "#entities/platform/lib/random";
import { elementFrom, markup } from "../../toolkit/markup";
import { elementsOf, type Elements } from "../../toolkit/selection";
import { chartOptions, type ChartSettings, type Series, type Unit } from "./chartOptions";

type Options = Record<string, any>; // of the chart library

interface DrawnChart {
  getSVG(): string;
  destroy(): void;
}
type ChartClass = new (options: Options) => DrawnChart;

interface Rendering {
  el?: Elements;
  /** Factor for all sizes. */
  sizeRatio?: number;
  pdf?: boolean;
  prepareOptions?(options: Options): void;
  maxPointsCount?: number;
}

interface TemplateRequest {
  name: "graph";
  el: Elements;
  animation: "fadeIn";
  data: { me: Graph; id: string; options: ChartSettings; ini: Rendering };
}

interface ChartPicture {
  chart: DrawnChart;
  ratio: number;
  series: Series[];
  caption?: string;
  /** A data URL, or empty if drawing failed. */
  img: string;
}

const page = globalThis as {
  Highcharts?: { Chart: ChartClass; StockChart: ChartClass };
  /** Draws SVG images that would taint the canvas if the browser drew them. */
  canvg?(canvas: HTMLCanvasElement, svg: string, options: object): void;
};
/**
 * Used for a picture if the settings give no width or height, before scaling.
 */
const PICTURE_SIZE = { width: 700, height: 400 };

function canvasOf(width: number, height: number): HTMLCanvasElement {
  return Object.assign(document.createElement("canvas"), { width, height });
}

/**
 * Rejects if the browser can't decode the SVG or if the canvas is tainted and can't be read, which
 * lets the caller try another way. JPEG has no transparency, so the options for documents use a
 * white background.
 */
async function drawSvg(svg: string, width: number, height: number): Promise<string> {
  const picture = new Image();
  picture.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
  await picture.decode();
  const canvas = canvasOf(width, height);
  canvas.getContext("2d")!.drawImage(picture, 0, 0, width, height);
  return canvas.toDataURL("image/jpeg");
}

function drawSvgWithCanvg(svg: string, width: number, height: number): string {
  // Without the library the result is empty, which callers receive as a picture that failed.
  if (!page.canvg) return "";
  const canvas = canvasOf(width, height);
  const ignored = { ignoreDimensions: true, ignoreMouse: true, ignoreAnimation: true };
  page.canvg(canvas, svg, { ...ignored, scaleWidth: width, scaleHeight: height });
  return canvas.toDataURL("image/png");
}

interface GraphSettings {
  el?: Elements;
  chart?: ChartSettings;
  shell?(request: TemplateRequest, done: (element: Elements) => void): void;
  stock?: boolean;
  unit?: Unit;
}

/**
 * Holds the series and settings of one chart. Both render and exportToPdf turn them into library
 * options through #createOptions; render then gets its container from the shell's template, while
 * exportToPdf makes its own.
 */
export class Graph {
  el?: Elements;
  series: Series[] = [];
  readonly id = makeid();
  options: ChartSettings;
  shell: GraphSettings["shell"];
  stock?: boolean;
  unit: Unit;
  chart?: DrawnChart;

  constructor({ el, chart = {}, shell, stock, unit = "number" }: GraphSettings = {}) {
    this.el = el;
    this.options = chart;
    this.shell = shell;
    this.stock = stock;
    this.unit = unit;
  }

  chartOptions = (rendering: Rendering = {}): Options => {
    // The default is written into the caller's object on purpose: exportToPdf reads sizeRatio from
    // there afterwards.
    rendering.sizeRatio ??= 1;
    return chartOptions(this.series, this.options, this.unit, rendering.sizeRatio, Boolean(rendering.pdf));
  };

  /** Thins out the points of long series, in place. */
  rarefied = (series: Series[], count: number): Series[] => {
    for (const one of series) {
      const { length } = one.data;
      // A series is thinned only if it has more than three times the wanted points, so the step
      // below is at least 3.
      if (length <= 3 * count) continue;
      const step = Math.round(length / count);
      // With 1000 points and a count of 100, the step is 10: points 0, 10, … 990 stay, plus the
      // last one, 101 in all. The dropped points are gone for later renderings too.
      one.data = one.data.filter((_point, i) => i % step === 0 || i === length - 1);
    }
    return series;
  };

  /**
   * A `prepare` that is undefined falls back to the one in the rendering. Thinning may follow the
   * creation of the options because they refer to the same series objects.
   */
  #createOptions(rendering: Rendering, prepare = rendering.prepareOptions): Options {
    const options = this.chartOptions(rendering);
    prepare?.(options);
    if (rendering.maxPointsCount) this.rarefied(this.series, rendering.maxPointsCount);
    return options;
  }

  render = (rendering: Rendering = {}, done?: (element: Elements) => void): void => {
    const el = rendering.el ?? this.el;
    // Without an element, or without a shell below, nothing is drawn and done isn't called.
    if (!el) return;
    const options = this.#createOptions(rendering);
    const data = { me: this, id: this.id, options: this.options, ini: rendering };
    // The chart is created only in the callback, because its container is part of the template
    // that the shell inserts.
    this.shell?.({ name: "graph", el, animation: "fadeIn", data }, (rendered) => {
      const container = elementsOf(rendered)[0].querySelector(".chart");
      const { Chart, StockChart } = page.Highcharts!;
      options.chart.renderTo = container;
      this.chart = this.stock ? new StockChart(options) : new Chart(options);
      done?.(rendered);
    });
  };

  exportToPdf = async (
    rendering: Rendering & { el: Elements },
    done?: (picture: ChartPicture) => void,
    { prepareOptions }: Pick<Rendering, "prepareOptions"> = {},
  ): Promise<void> => {
    const container = elementFrom(markup`<div class="chart"></div>`);
    // Whatever the element contained is replaced by the chart.
    elementsOf(rendering.el)[0].replaceChildren(container);
    // This must be set before the options are created, since the background and the size of pies
    // depend on it.
    rendering.pdf = true;
    const options = this.#createOptions(rendering, prepareOptions);
    // The scaled size is also the size of the canvas: without settings and with a ratio of 2 it is
    // 1400 by 800.
    const width = (this.options.width || PICTURE_SIZE.width) * rendering.sizeRatio!;
    const height = (this.options.height || PICTURE_SIZE.height) * rendering.sizeRatio!;
    Object.assign(container.style, { width: `${width}px`, height: `${height}px` });
    // Overrides the height from chartOptions, which isn't scaled.
    Object.assign(options.chart, { width, height, renderTo: container });
    const chart = new page.Highcharts!.Chart(options);
    const svg = chart.getSVG();
    // Tries the browser first, then canvg. If both fail, the error is logged and img is empty, so
    // done is called in any case.
    const img = await drawSvg(svg, width, height)
      .catch(() => drawSvgWithCanvg(svg, width, height))
      .catch((error: unknown) => {
        console.warn("[corvel] chart not drawn:", error);
        return "";
      });
    done?.({ chart, ratio: width / height, series: this.series, caption: this.options.caption, img });
  };

  /**
   * Clearing the shell and the element makes a later render() without arguments do nothing.
   */
  destroy = (): void => {
    this.chart?.destroy();
    if (this.el) elementsOf(this.el)[0]?.remove();
    this.el = undefined;
    this.chart = undefined;
    this.shell = undefined;
    this.stock = undefined;
    this.series = [];
  };
}
