interface PositionCallbacks {
  onSuccess(position: GeolocationPosition): void;
  onError?(error: GeolocationPositionError): void;
}

export class Places {
  /** Gets the current position of the device. */
  get = ({ onSuccess, onError }: PositionCallbacks): void =>
    navigator.geolocation.getCurrentPosition(onSuccess, onError);
}
